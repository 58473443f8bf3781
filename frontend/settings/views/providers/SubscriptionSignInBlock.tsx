import { BadgeCheck, Check, CircleUser, Copy } from "lucide-react";
import type { SignInCode } from "../../../../shared/api/models.ts";
import { openUrl } from "../../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { useCopy } from "../../../shell/ui/useCopy.ts";
import type { SubscriptionSignIn } from "./useSubscriptionSignIn.ts";

interface SubscriptionSignInBlockProps {
  signIn: SubscriptionSignIn;
  /** Called after the user has signed in with this button. */
  onSignedIn?: () => void;
}

/** The sign-in to a ChatGPT subscription, in place of the fields for address and key that other providers have. */
export function SubscriptionSignInBlock({ signIn, onSignedIn }: SubscriptionSignInBlockProps) {
  const { t } = useI18n();
  const texts = t.settingsExtras.aiServices;
  const { isAuthenticated, pending, error, code } = signIn;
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
      {code && <CodeToEnter code={code} />}
      {!isAuthenticated && <p className="mt-3 text-muted text-note">{texts.codexAuthHint}</p>}
      {error && <p className="mt-2 text-danger text-note">{error}</p>}
    </div>
  );
}

/** Shows the code that the user has to type on the vendor's sign-in page. That page does not say where to find it. */
function CodeToEnter({ code: { userCode, verificationUri } }: { code: SignInCode }) {
  const { t } = useI18n();
  const { enterCode, openPageAgain } = t.settings.addProvider;
  const { copied, copy } = useCopy();
  const Icon = copied ? Check : Copy;
  return (
    <div role="status" className="mt-4 rounded-row bg-sunken p-4 text-center">
      <p className="text-list text-secondary">{enterCode}</p>
      <p className="mt-1 select-text font-mono font-semibold text-[28px] leading-9 tracking-widest">
        {userCode}
      </p>
      <div className="mt-2 flex justify-center gap-2">
        <Button variant="outline" size="sm" onClick={() => copy(userCode)}>
          <Icon size={13} />
          {t.chat.copy}
        </Button>
        <Button variant="ghost" size="sm" onClick={() => void openUrl(verificationUri)}>
          {openPageAgain}
        </Button>
      </div>
    </div>
  );
}
