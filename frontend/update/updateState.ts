import { useSettingsStore } from "../settings/settingsStore.ts";
import { relaunchApp } from "../shell/desktopBridge/update.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { showFailure } from "../shell/toasts/showFailure.ts";

/** Nothing while no download runs. */
export function useDownloadPercent(): number | undefined {
  return useSettingsStore(({ updateDownloadProgress: progress }) => {
    if (!progress) return undefined;
    return progress.total > 0 ? Math.round((progress.downloaded / progress.total) * 100) : 0;
  });
}

/** Restarts into the downloaded update, or tells the user why not. */
export function restartApp(): void {
  relaunchApp().catch((error) => showFailure(getTexts(updatesTexts).downloadFailed, error));
}
