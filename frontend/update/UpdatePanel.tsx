/*
 * Renders the details of a known update: its version, its release notes, and whichever of progress
 * bar, failure and restart button applies. All of it comes from the settings store, which the
 * update events and `checkForUpdate` fill, so the panel follows the download without asking for
 * anything. Its buttons hand over to `tryAgain` and `restartApp`, whose effects come back through
 * the same store.
 */
import { ExternalLink, RotateCw } from "lucide-react";
import { MarkdownRenderer } from "../messages/markdown/MarkdownRenderer.tsx";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { InlineNotice } from "../settings/views/InlineNotice.tsx";
import { openUrl } from "../shell/desktopBridge/shell.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { Button } from "../shell/ui/Button.tsx";
import { restartApp, tryAgain, useDownloadFailure, useDownloadPercent } from "./updateState.ts";

/** Shows a new version and the progress of its download. The host checks for updates and downloads them by itself. */
export default function UpdatePanel() {
  const texts = useTexts(updatesTexts);
  const { t } = useI18n();
  const info = useSettingsStore(({ updateInfo }) => updateInfo);
  const isDownloaded = useSettingsStore(({ updateInstalling }) => updateInstalling);
  const percent = useDownloadPercent();
  const failure = useDownloadFailure();
  // Stands after all the hooks, because React needs the same hooks to be called in each render,
  // also in those that show nothing.
  if (!info) return null;
  const { version, releaseNotes, releaseUrl } = info;
  // The bar and the failure take turns: an error event clears the progress, and a progress event
  // clears the failure. Pressing retry does the same at once, as `tryAgain` sets the progress to 0
  // of 0, which shows as 0%. A failure is hidden once an update is downloaded, since a later check
  // may fail while that update can still be installed. If the release page cannot be opened, the
  // rejection is swallowed.
  return (
    <section
      aria-label={texts.newVersionAvailable}
      className="mt-3 flex w-full flex-col gap-3 rounded-card border border-border bg-card p-4 text-left"
    >
      <h3 className="flex justify-between font-semibold text-body">
        {texts.newVersionAvailable}
        <span className="select-text text-accent tabular-nums">v{version}</span>
      </h3>
      {(releaseNotes || releaseUrl) && (
        <div className="flex flex-col items-start gap-1.5 border-border border-t pt-3">
          <span className="text-muted text-note">{texts.releaseNotes}</span>
          {releaseNotes.trim() && (
            <div className="w-full select-text [&_.markdown]:text-list! [&_:is(h1,h2,h3)]:text-body!">
              <MarkdownRenderer content={releaseNotes} />
            </div>
          )}
          {releaseUrl && (
            <Button variant="outline" size="sm" onClick={() => openUrl(releaseUrl).catch(() => {})}>
              <ExternalLink size={13} />
              {texts.viewOnGitHub}
            </Button>
          )}
        </div>
      )}
      {percent !== undefined && (
        <div>
          <p className="mb-1.5 flex justify-between text-muted text-note">
            {texts.downloading}
            <span className="tabular-nums">{percent}%</span>
          </p>
          <div
            role="progressbar"
            aria-label={texts.downloading}
            aria-valuenow={percent}
            className="h-1.5 overflow-hidden rounded-full bg-accent-soft"
          >
            <div
              className="h-full bg-accent transition-[width] duration-220"
              style={{ width: `${percent}%` }}
            />
          </div>
        </div>
      )}
      {failure && !isDownloaded && (
        <>
          <InlineNotice tone="danger">{failure}</InlineNotice>
          <Button variant="outline" onClick={tryAgain}>
            <RotateCw size={14} />
            {t.common.retry}
          </Button>
        </>
      )}
      {isDownloaded && (
        <Button className="h-9" onClick={restartApp}>
          <RotateCw size={14} />
          {texts.restartToInstall}
        </Button>
      )}
    </section>
  );
}
