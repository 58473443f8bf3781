/*
 * Registers what the account area adds to the program: a settings tab, dialogs, a sidebar tool, a
 * model card and start tasks. The views are imported on demand, and so are the usage store and the
 * account start.
 */
import { ChartColumn } from "lucide-react";
import { usageReported } from "../run/pageEvents.ts";
import { provideToRuns } from "../run/runSources.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { cloudAccess, signInRestored, useAuthStore } from "./authStore.ts";

export const account: Feature = {
  settingsTabs: [
    {
      id: "usage",
      rank: 10,
      icon: ChartColumn,
      label: (t) => t.settings.usage,
      load: () => import("./usage/UsageSection.tsx"),
    },
  ],
  dialogs: [() => import("./AccountLayer.tsx")],
  sidebarFootTools: [() => import("./menu/UserMenuPopup.tsx")],
  modelServiceCards: [() => import("./hosted/BeginnerModelSetupCard.tsx")],
  start: [
    () =>
      provideToRuns({
        // Waits until the stored sign-in is restored; a run asking earlier would find nobody
        // signed in.
        cloudAccess: () => signInRestored().then(cloudAccess),
        account: () => signInRestored().then(() => useAuthStore.getState().user ?? undefined),
      }),
    () =>
      usageReported.on(async (report) =>
        (await import("./usage/usageStatsStore.ts")).recordReportedUsage(report),
      ),
    async () => (await import("./startAccount.ts")).startAccount(),
  ],
};
