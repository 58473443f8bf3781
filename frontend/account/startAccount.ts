import { provideToRuns } from "../run/runSources.ts";
import { provideHostedService } from "../settings/providers/hostedService.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { hasAccountService } from "./accountClient.ts";
import { installPageHooks } from "./accountDialogs.ts";
import { signInRestored, useAuthStore } from "./authStore.ts";
import { preconnectToPaymentPage } from "./checkout/paymentPage.ts";
import { enterpriseModelProvisioning } from "./hosted/EnterpriseModelProvisioningService.ts";
import { startAuthGuard } from "./session/authGuard.ts";
import { syncSkillKeyOnLogin } from "./skillKey.ts";

/** Starts everything that belongs to the account. It doesn't wait for any service, so a slow one delays nothing. */
export async function startAccount(): Promise<Stop> {
  await signInRestored();
  const { user } = useAuthStore.getState();
  // The page reloads right after a sign-in, mostly before the skill key has arrived. So it is fetched again here.
  if (user?.tokenValue && hasAccountService()) void syncSkillKeyOnLogin(user);
  const stops = [
    enterpriseModelProvisioning.start(),
    provideToRuns({ prepareHostedProvider: (key) => enterpriseModelProvisioning.prepareForUse(key) }),
    startAuthGuard(),
    installPageHooks(),
    preconnectToPaymentPage(),
  ];
  provideHostedService(enterpriseModelProvisioning);
  return () => {
    for (const stop of stops) stop();
  };
}
