import { quitProgram } from "../chat/sidebar/quitProgram.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { downloadAgain, relaunchApp } from "../shell/desktopBridge/update.ts";
import { failureInWords } from "../shell/i18n/failureInWords.ts";
import { format, getTexts, useTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { showFailure } from "../shell/toasts/showFailure.ts";

/** Nothing while no download runs. */
export function useDownloadPercent(): number | undefined {
  return useSettingsStore(({ updateDownloadProgress: progress }) => {
    if (!progress) return undefined;
    return progress.total > 0 ? Math.round((progress.downloaded / progress.total) * 100) : 0;
  });
}

/** Why the download has ended, in the user's words; nothing while all is well. */
export function useDownloadFailure(): string | undefined {
  const { noDownload } = useTexts(updatesTexts);
  const failure = useSettingsStore(({ updateFailure }) => updateFailure);
  if (!failure) return undefined;
  return failure.code ? failureInWords(failure) : format(noDownload, { reason: failure.message });
}

export function tryAgain(): void {
  const { setUpdateFailure, setUpdateDownloadProgress } = useSettingsStore.getState();
  setUpdateFailure(null);
  setUpdateDownloadProgress({ downloaded: 0, total: 0 });
  void downloadAgain();
}

/** Restarts into the downloaded update, unless the user would rather finish something, or tells him why not. */
export function restartApp(): void {
  const { restartToInstall, downloadFailed } = getTexts(updatesTexts);
  const leave = () => relaunchApp().catch((error) => showFailure(downloadFailed, error));
  void quitProgram({ name: restartToInstall, leave });
}
