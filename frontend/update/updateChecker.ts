import type { UpdateInfo } from "../settings/settingsState.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { checkUpdate } from "../shell/desktopBridge/update.ts";
import { noticePipeline } from "../shell/notices/NoticePipeline.ts";
import { enrichReleaseNotes } from "./enrichReleaseNotes.ts";

const CHECK_INTERVAL_MS = 6 * 3_600_000;

export const withoutV = (version: string) => version.trim().replace(/^v/i, "");

/** Asks the host whether there is a newer version. If so, the host downloads it by itself. Never rejects. */
export async function checkForUpdate(force = false): Promise<UpdateInfo | undefined> {
  const settings = useSettingsStore.getState();
  const sinceLast = Date.now() - settings.lastUpdateCheck;
  // If the last check lies in the future, the clock was wrong at the time, and this check is not skipped.
  if (!force && sinceLast >= 0 && sinceLast < CHECK_INTERVAL_MS) return undefined;
  settings.setUpdateChecking(true);
  try {
    const answer = await checkUpdate();
    settings.setLastUpdateCheck(Date.now());
    if (!answer?.hasUpdate || !answer.latestVersion) {
      settings.setUpdateInfo(null);
      return undefined;
    }
    const { notes, url } = await enrichReleaseNotes(answer.releaseNotes ?? "");
    const info = {
      version: withoutV(answer.latestVersion),
      currentVersion: answer.currentVersion,
      releaseNotes: notes,
      releaseUrl: url,
      publishedAt: answer.releaseDate ?? "",
    };
    settings.setUpdateInfo(info);
    announceOnce(info);
    return info;
  } catch (error) {
    console.warn("[Update] Check failed:", error);
    return undefined;
  } finally {
    settings.setUpdateChecking(false);
  }
}

function announceOnce({ version, releaseUrl }: UpdateInfo): void {
  const { lastNotifiedUpdateVersion, setLastNotifiedUpdateVersion } = useSettingsStore.getState();
  if (!version || version === withoutV(lastNotifiedUpdateVersion ?? "")) return;
  noticePipeline.publish({
    type: "update_available",
    source: "core",
    payload: { version, releaseUrl },
    dedupKey: `update_available:${version}`,
  });
  setLastNotifiedUpdateVersion(version);
}
