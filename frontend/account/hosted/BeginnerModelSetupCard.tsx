/*
 * Shows the hosted models in the settings and offers what the user can do next. The outer
 * component picks the user and the hosted provider from their stores, and `Card` combines them
 * with the state and actions of `useHostedCard`. What is known of the models comes from the
 * provider in the settings, while badge and messages mostly follow the provisioning state. The two
 * can differ: after a failure the provider stays, so balance and models remain visible beside the
 * warning. The checkout and usage dialogs are mounted only while open.
 */
import { RefreshCw, TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { ProviderConfig } from "../../../shared/providers.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { Badge, type Tone } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { hasAccountService } from "../accountClient.ts";
import { openLogin } from "../accountDialogs.ts";
import { type AuthUser, useAuthStore } from "../authStore.ts";
import { ModelCheckoutDialog } from "../checkout/ModelCheckoutDialog.tsx";
import { paymentOrigin } from "../checkout/paymentPage.ts";
import { AvailableModelList } from "./AvailableModelList.tsx";
import { Balance } from "./Balance.tsx";
import { hostedProvider, identity } from "./EnterpriseModelProvisioningService.ts";
import { ModelUsageDialog, type UsageTab } from "./ModelUsageDialog.tsx";
import { hasTokenService } from "./modelUsageService.ts";
import { type HostedCard, useHostedCard } from "./useHostedCard.ts";

/** The card of the hosted models in the settings: their state, their balance, and the buttons to sign in or pay. */
export default function BeginnerModelSetupCard() {
  const user = useAuthStore((state) => state.user);
  const provider = useSettingsStore(hostedProvider);
  // Without an account service the card still has a use if a hosted provider is configured, for
  // instance from an installed `model.txt`.
  if (!hasAccountService() && !provider) return null;
  // The key changes with the account and with each new sign-in token. React then mounts a fresh
  // card, so that an open dialog or an error of one account does not carry over to the next.
  return <Card key={identity(user)} user={user} provider={provider} />;
}

function Card({ user, provider }: { user: AuthUser | null; provider: ProviderConfig | undefined }) {
  const texts = useTexts(hostedServiceTexts);
  const card = useHostedCard(user);
  // The tab that the usage dialog opens with; undefined keeps the dialog closed. The dialog is
  // keyed by the API key, so a new key mounts it afresh.
  const [usageTab, setUsageTab] = useState<UsageTab>();
  const { state, checkout } = card;
  // Only some states carry a message, hence the test with `in`.
  const stateMessage = "message" in state ? state.message : "";
  // An account without models is no failure. Its message is shown as plain text in place of the
  // introduction, and only while there is no provider.
  const hint = state.status === "not-provisioned" ? stateMessage : undefined;
  // An action's error goes before the message of a failed state. If it merely repeats the hint, it
  // is dropped, so that the same sentence does not also appear as a warning.
  const failure =
    (card.actionError === hint ? "" : card.actionError) || (state.status === "failed" && stateMessage);
  // Taken from the provider, not from the state: a refresh while nobody is signed in reports
  // "authentication-required" but leaves the installed models in place. The badge then still says
  // "local".
  const isLocal = provider?.enterpriseSource === "local";
  // The usage records are read with the provider's key. The key is kept only in memory, so these
  // buttons can be absent after a start until it has been read. The recharge button needs a
  // signed-in user as well.
  const hasRecords = Boolean(provider?.apiKey) && hasTokenService();
  return (
    <section aria-label={texts.title} className="space-y-3 rounded-card border border-border bg-card p-4">
      <div className="flex items-center gap-2">
        <img src="/icon.svg" alt="" className="size-6" />
        <h3 className="truncate font-medium text-body">{provider?.name ?? texts.title}</h3>
        <StateBadge status={isLocal ? "local" : state.status} />
        {(user || hasRecords) && (
          <IconButton
            className="-my-1 ml-auto"
            size="icon-xs"
            label={texts.refresh}
            disabled={card.isBusy}
            onClick={() => void card.refreshUsage()}
          >
            <RefreshCw size={14} className={classNames(card.isBusy && "animate-spin")} />
          </IconButton>
        )}
      </div>
      {provider && hasTokenService() && <Balance summary={provider.enterpriseUsage} />}
      {provider && <AvailableModelList models={provider.models} providerName={provider.name} />}
      {isLocal && hasAccountService() && <p className="text-list text-muted">{texts.localHint}</p>}
      {!provider && state.status === "checking" && <LoadingState className="p-0" />}
      {!provider && state.status !== "checking" && !failure && (
        <p className="text-list text-muted">{hint ?? texts.introduction}</p>
      )}
      {failure && (
        <InlineNotice tone="warning" icon={<TriangleAlert size={15} />}>
          {failure}
        </InlineNotice>
      )}
      <div className="flex flex-wrap items-center gap-2 pt-1 empty:hidden">
        {hasAccountService() && (
          <AccountActions card={card} isSignedIn={user !== null} hasModels={provider !== undefined} />
        )}
        {hasRecords && (
          <Button variant="ghost" onClick={() => setUsageTab("usage")}>
            {texts.usageDetail}
          </Button>
        )}
        {hasRecords && user && (
          <Button variant="ghost" onClick={() => setUsageTab("recharge")}>
            {texts.rechargeDetail}
          </Button>
        )}
        {card.skillKeyNote && (
          <span role="status" className="ml-auto text-muted text-note">
            {card.skillKeyNote}
          </span>
        )}
      </div>
      {checkout && (
        <ModelCheckoutDialog
          {...checkout}
          onClose={card.closeCheckout}
          onAccountUpdated={(update) => void card.handleAccountUpdated(update)}
        />
      )}
      {usageTab && provider && (
        <ModelUsageDialog
          key={provider.apiKey}
          token={provider.apiKey}
          credentials={user}
          initialSummary={provider.enterpriseUsage}
          initialTab={usageTab}
          onClose={() => setUsageTab(undefined)}
        />
      )}
    </section>
  );
}

/**
 * Translates a state into the words and colour of the badge. The caller passes "local" itself when
 * the provider comes from the installed configuration.
 */
function StateBadge({ status }: { status: HostedCard["state"]["status"] }) {
  const { t } = useI18n();
  const texts = useTexts(hostedServiceTexts);
  // The `Record` type demands an entry for each status, so a new status does not compile until it
  // has a text here. "stale" reads like "checking", because it only says that the account changed
  // during a request. Entries without a tone get the badge's default look.
  const looks: Record<typeof status, [text: string, tone?: Tone]> = {
    checking: [texts.stateChecking],
    stale: [texts.stateChecking],
    "authentication-required": [t.settingsExtras.aiServices.notLoggedIn],
    "not-provisioned": [texts.stateNotProvisioned],
    local: [texts.stateLocal, "accent"],
    configured: [texts.stateConfigured, "success"],
    failed: [texts.stateFailed, "warning"],
  };
  const [text, tone] = looks[status];
  return <Badge tone={tone}>{text}</Badge>;
}

/** The buttons to sign in, to pay and to bind a key. In each state only one of them is prominent. */
function AccountActions({
  card,
  isSignedIn,
  hasModels,
}: {
  card: HostedCard;
  /**
   * Can be true while the state still asks for a sign-in, namely when the service no longer
   * accepts the stored one.
   */
  isSignedIn: boolean;
  hasModels: boolean;
}) {
  const texts = useTexts(hostedServiceTexts);
  const { status } = card.state;
  // Covers both a missing user and a refused sign-in. The button's text tells them apart: "sign
  // in" for the first, "sign in again" for the second.
  const needsSignIn = !isSignedIn || status === "authentication-required";
  // Needs a payment page and a state in which paying makes sense. A signed-in user without models
  // whose state is "failed" or "checking" gets no button, since it is not known whether the
  // account already has models. With "not-provisioned" the button activates the account; with
  // models it tops it up.
  const canPay = paymentOrigin() !== undefined && (needsSignIn || hasModels || status === "not-provisioned");
  // While a sign-in is needed, paying steps back to the "ghost" look. Binding the installed key is
  // offered only to an account without models, and as an outlined button beside the payment.
  return (
    <>
      {needsSignIn && <Button onClick={openLogin}>{isSignedIn ? texts.signInAgain : texts.signIn}</Button>}
      {canPay && (
        <Button
          variant={needsSignIn ? "ghost" : "default"}
          disabled={card.isBusy}
          onClick={() => void card.openCheckout()}
        >
          {hasModels ? texts.topUp : texts.activate}
        </Button>
      )}
      {status === "not-provisioned" && card.hasLocalConfig && (
        <Button variant="outline" disabled={card.isBusy} onClick={() => void card.bindLocal()}>
          {texts.bindLocal}
        </Button>
      )}
    </>
  );
}
