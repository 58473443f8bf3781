import { provideToRuns } from "../run/runSources.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { cloudAccess, signInRestored } from "./authStore.ts";

export const account: Feature = {
  start: [
    () => provideToRuns({ cloudAccess: () => signInRestored().then(cloudAccess) }),
    async () => (await import("./startAccount.ts")).startAccount(),
  ],
};
