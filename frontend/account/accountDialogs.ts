import { create } from "zustand";
import { isUserBusy } from "../chat/unfinishedWork.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { reloadPage } from "../shell/pageLifecycle.ts";
import { hasAccountService } from "./accountClient.ts";
import { pendingCheckout } from "./checkout/pendingCheckout.ts";

const RELOAD_DELAY_MS = 100;

export const useAccountDialogs = create(() => ({ isLoginOpen: false, isAdvisorOpen: false }));

export function openLogin(): void {
  useAccountDialogs.setState({ isLoginOpen: true });
}

export function cancelLogin(): void {
  // Forget a checkout that waits for this sign-in. Otherwise some later sign-in would open the payment page.
  pendingCheckout.clear();
  useAccountDialogs.setState({ isLoginOpen: false });
}

export function onLoginSuccess(): void {
  useAccountDialogs.setState({ isLoginOpen: false });
  if (pendingCheckout.isSet()) useSettingsStore.getState().openSystemSettings("ai-services");
  // While the user is busy, the page isn't reloaded. The sign-in takes effect all the same, since all code that holds
  // an account's data watches `user`.
  else if (!isUserBusy()) setTimeout(() => void reloadPage(), RELOAD_DELAY_MS);
}

export function openAdvisor(): void {
  useAccountDialogs.setState({ isAdvisorOpen: true });
}

export function closeAdvisor(): void {
  useAccountDialogs.setState({ isAdvisorOpen: false });
}

/** Lets screens that know nothing of the account open its dialogs. */
export function installPageHooks(): Stop {
  window.__tavoOpenLogin = openLogin;
  if (hasAccountService()) window.__tavoOpenCustomerService = openAdvisor;
  return () => {
    delete window.__tavoOpenLogin;
    delete window.__tavoOpenCustomerService;
  };
}
