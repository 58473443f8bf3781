/*
 * Joins the provisioning service's state with the card's own: a busy flag, an error text, a note
 * on the skill key and an open checkout. The actions run through one wrapper that sets the flag
 * and turns a returned text or a thrown error into the shown message. When the card appears, it
 * either resumes a checkout that was waiting for a sign-in or reads the balance again. The waiting
 * checkout is kept outside the component, because it has to outlive the card that noted it.
 */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";
import type { EnterpriseProvisioningState } from "../../settings/providers/hostedService.ts";
import { getI18n, getTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { openLogin } from "../accountDialogs.ts";
import { type AuthUser, isSignedInAs } from "../authStore.ts";
import type { ModelAccountUpdate } from "../checkout/ModelAccountUpdateMonitor.ts";
import { pendingCheckout } from "../checkout/pendingCheckout.ts";
import { getInviteCode } from "../inviteCode.ts";
import { refreshSkillKey } from "../skillKey.ts";
import {
  hostedProvider,
  enterpriseModelProvisioning as provisioning,
} from "./EnterpriseModelProvisioningService.ts";
import { hasTokenService } from "./modelUsageService.ts";

/**
 * State and actions of the hosted models' card. The card is mounted anew for each sign-in, so an answer for an earlier
 * account changes nothing in it.
 */
export function useHostedCard(user: AuthUser | null) {
  const state = useSyncExternalStore(provisioning.subscribe, provisioning.getSnapshot);
  const [isBusy, setBusy] = useState(false);
  const [actionError, setActionError] = useState("");
  const [skillKeyNote, setSkillKeyNote] = useState("");
  const [hasLocalConfig, setHasLocalConfig] = useState(false);
  const [checkout, setCheckout] = useState<{ user: AuthUser; webCode: string }>();

  /** Runs an action and shows its failure: the text that it returns, or the message of its error. */
  const perform = async (action: () => Promise<string | undefined>) => {
    setActionError("");
    setBusy(true);
    // Catching here means that the busy flag is reset after a failure as well. An error with an
    // empty message gets the general text, since an empty string would look like success.
    const failure = await action().catch(
      (error: Error) => error.message || getTexts(hostedServiceTexts).refreshFailed,
    );
    setActionError(failure ?? "");
    setBusy(false);
  };

  const refreshUsage = () =>
    perform(async () => {
      if (user) {
        // Deliberately not awaited: the key's renewal runs beside the refresh, and its note
        // appears whenever it is ready. It cannot reject, because renewSkillKey turns a failure
        // into a text.
        void renewSkillKey(user).then(setSkillKeyNote);
        const result = await provisioning.refresh();
        if (result.status !== "configured") return failureOf(result);
      }
      // Reached without a provisioning refresh when nobody is signed in. A failure to read the
      // balance is shown to the user here, unlike in the two other callers, which ignore it.
      await refreshBalance();
      return undefined;
    });

  const openCheckout = async () => {
    if (!user || state.status === "authentication-required") {
      // Notes the wish before the sign-in opens, so that onShown of the card mounted after it can
      // continue with the checkout.
      pendingCheckout.set();
      openLogin();
      return;
    }
    // Cleared before the refresh, so that a failure below does not make the checkout open by
    // itself the next time the card is mounted.
    pendingCheckout.clear();
    await perform(async () => {
      const result = await provisioning.refresh();
      // An account that is not provisioned may open the checkout too; the remaining states end
      // here with their message, if they have one.
      if (result.status !== "configured" && result.status !== "not-provisioned") return failureOf(result);
      // The user's own code comes first. The code stored on the computer is read when that one is
      // missing or empty, and it may be empty as well.
      setCheckout({ user, webCode: user.webCode || (await getInviteCode()) });
      return undefined;
    });
  };

  const bindLocal = () =>
    perform(async () => {
      const result = await provisioning.bindLocal();
      return result.status === "not-provisioned"
        ? getTexts(hostedServiceTexts).bindPending
        : failureOf(result);
    });

  const handleAccountUpdated = ({ kind }: ModelAccountUpdate) =>
    perform(async () => {
      const texts = getTexts(hostedServiceTexts);
      if ((await provisioning.refresh()).status !== "configured") return texts.accountUpdatePending;
      // The account is already up to date at this point, so an unreadable balance must not replace
      // the success message with an error.
      await refreshBalance().catch(() => {});
      const title = kind === "activated" ? texts.toastActivated : texts.toastEntitlementUpdated;
      // The user may have signed out or changed accounts during the awaits above, and the toast
      // would then speak of the wrong account.
      if (isSignedInAs(user)) {
        useToastStore
          .getState()
          .addToast({ type: "success", title, message: texts.toastSynced, duration: 3500 });
      }
      return undefined;
    });

  // As an effect event, this reads the current user and openCheckout although the effect below has
  // no dependencies and runs on mounting, not after every render.
  const onShown = useEffectEvent(() => {
    void provisioning.hasLocalConfig().then(setHasLocalConfig);
    if (user && pendingCheckout.isSet()) void openCheckout();
    // Runs may have spent money since the balance was last read.
    else refreshBalance().catch(() => {});
  });
  useEffect(() => onShown(), []);

  return {
    state,
    isBusy,
    actionError,
    skillKeyNote,
    hasLocalConfig,
    checkout,
    closeCheckout: () => setCheckout(undefined),
    refreshUsage,
    openCheckout,
    bindLocal,
    handleAccountUpdated,
  };
}

export type HostedCard = ReturnType<typeof useHostedCard>;

/**
 * Does nothing when there is no key or no token service; callers need not check for either.
 */
async function refreshBalance(): Promise<void> {
  const key = hostedProvider()?.apiKey;
  if (key && hasTokenService()) await provisioning.refreshUsage(key);
}

/**
 * Fetches a new skill key, with which skills and data services act and pay for the account. Returns what the user is
 * told about the result.
 */
async function renewSkillKey(user: AuthUser): Promise<string> {
  const key = await refreshSkillKey(user).catch(() => null);
  const { refreshSuccess, refreshMissing } = getI18n().runtime.skills;
  return key ? refreshSuccess : refreshMissing;
}

/**
 * States without a message give undefined, which perform treats as success.
 */
function failureOf(result: EnterpriseProvisioningState): string | undefined {
  return "message" in result ? result.message : undefined;
}
