import { quitProgram } from "../chat/sidebar/quitProgram.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { downloadAgain, relaunchApp } from "../shell/desktopBridge/update.ts";
import { failureInWords } from "../shell/i18n/failureInWords.ts";
import { format, getTexts, useTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { showFailure } from "../shell/toasts/showFailure.ts";

/** The progress of the download; undefined while none is running. */
export function useDownloadPercent(): number | undefined {
  return useSettingsStore(({ updateDownloadProgress: progress }) => {
    if (!progress) return undefined;
    return progress.total > 0 ? Math.round((progress.downloaded / progress.total) * 100) : 0;
  });
}

/** Why the download has failed, in the user's language; undefined while all is well. */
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

/**
 * Restarts the program into the downloaded update. If something is unfinished, the user is asked first; if the restart
 * fails, he is told why.
 */
export function restartApp(): void {
  const { restartToInstall, downloadFailed } = getTexts(updatesTexts);
  const leave = () => relaunchApp().catch((error) => showFailure(downloadFailed, error));
  void quitProgram({ name: restartToInstall, leave });
}
