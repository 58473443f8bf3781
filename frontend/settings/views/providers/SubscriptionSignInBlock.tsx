import { BadgeCheck, CircleUser } from "lucide-react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import type { SubscriptionSignIn } from "./useSubscriptionSignIn.ts";

interface SubscriptionSignInBlockProps {
  signIn: SubscriptionSignIn;
  /** After a sign-in from here. */
  onSignedIn?: () => void;
}

/** Stands where other providers have address and key. */
export function SubscriptionSignInBlock({ signIn, onSignedIn }: SubscriptionSignInBlockProps) {
  const { t } = useI18n();
  const texts = t.settingsExtras.aiServices;
  const { isAuthenticated, pending, error } = signIn;
  const state = () => {
    if (pending === "status") return t.settings.addProvider.checkingSignIn;
    if (isAuthenticated) return texts.codexSubscribed;
    return pending === "browser" ? t.settings.addProvider.finishInBrowser : texts.codexNotLoggedIn;
  };
  const change = async () => {
    if (isAuthenticated) await signIn.signOut();
    else if (await signIn.signIn()) onSignedIn?.();
  };
  return (
    <div className="rounded-card border border-border bg-surface p-4">
      <div className="flex flex-wrap items-center gap-3">
        {isAuthenticated ? (
          <BadgeCheck size={20} className="shrink-0 text-success" />
        ) : (
          <CircleUser size={20} className="shrink-0 text-muted" />
        )}
        <div className="min-w-48 flex-1">
          <p className="font-medium text-list">{texts.codexAuth}</p>
          <p className="text-muted text-note">{state()}</p>
        </div>
        <Button
          variant={isAuthenticated ? "outline" : "default"}
          disabled={pending === "status"}
          onClick={() => void change()}
        >
          {isAuthenticated ? texts.codexLogout : texts.codexLogin}
        </Button>
      </div>
      {!isAuthenticated && <p className="mt-3 text-muted text-note">{texts.codexAuthHint}</p>}
      {error && <p className="mt-2 text-danger text-note">{error}</p>}
    </div>
  );
}
