/*
 * Renders the small pill that tells the user how an update stands. It reads everything from the
 * settings store, partly through the hooks of `updateState.ts`, and keeps no state of its own. The
 * first case that applies wins: a finished download, no known update, a failure, a running
 * download, and last an update whose download reports no progress.
 */
import { LoaderCircle } from "lucide-react";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { classNames } from "../shell/classNames.ts";
import { useTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { restartApp, useDownloadFailure, useDownloadPercent } from "./updateState.ts";

const pill =
  "relative z-1 ml-auto flex h-5.5 shrink-0 items-center gap-1 self-center whitespace-nowrap rounded-full px-2 font-medium text-note tabular-nums";

export default function UpdateBadge() {
  const texts = useTexts(updatesTexts);
  const isKnown = useSettingsStore(({ updateInfo }) => updateInfo !== null);
  const isDownloaded = useSettingsStore(({ updateInstalling }) => updateInstalling);
  const percent = useDownloadPercent();
  const failure = useDownloadFailure();
  // Tested before `isKnown`: a later check that finds nothing sets `updateInfo` to null, yet the
  // downloaded update can still be installed.
  if (isDownloaded) {
    return (
      <button
        type="button"
        data-brand-badge
        title={texts.restartToInstall}
        aria-label={texts.restartToInstall}
        className={classNames(pill, "bg-accent text-on-accent transition-colors hover:bg-accent-hover")}
        onClick={restartApp}
      >
        {texts.restartPending}
      </button>
    );
  }
  if (!isKnown) return null;
  if (failure) {
    return (
      <button
        type="button"
        data-brand-badge
        title={failure}
        className={classNames(pill, "bg-danger-soft text-danger")}
        onClick={() => useSettingsStore.getState().openSystemSettings("about")}
      >
        {texts.downloadFailed}
      </button>
    );
  }
  // A percentage of 0 counts as downloading too, so the test is against undefined. 30 of 120 bytes
  // show "25%", while 0 shows the spinner with the text instead of "0%".
  const isDownloading = percent !== undefined;
  return (
    <span
      data-brand-badge
      title={isDownloading ? texts.downloading : texts.updatingShort}
      className={classNames(pill, "bg-accent-soft text-accent")}
    >
      {isDownloading && <LoaderCircle size={11} strokeWidth={2.5} className="animate-spin" />}
      {percent ? `${percent}%` : isDownloading ? texts.downloadingShort : texts.updatingShort}
    </span>
  );
}
