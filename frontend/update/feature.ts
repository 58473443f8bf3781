import { noticesStarted } from "../notices/feature.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { serviceAddress } from "../shell/services.ts";

/** Resolves once an update is known. On most days there is none, and the code that would show it is never loaded. */
function updateIsKnown(): Promise<void> {
  return new Promise((resolve) => {
    if (useSettingsStore.getState().updateInfo) return resolve();
    const stop = useSettingsStore.subscribe(({ updateInfo }) => {
      if (!updateInfo) return;
      stop();
      resolve();
    });
  });
}

export const update: Feature = {
  brandBadges: [() => updateIsKnown().then(() => import("./UpdateBadge.tsx"))],
  aboutPanels: [() => updateIsKnown().then(() => import("./UpdatePanel.tsx"))],
  async start() {
    if (!serviceAddress("updates")) return undefined;
    await noticesStarted;
    return (await import("./startUpdates.ts")).startUpdates();
  },
};
