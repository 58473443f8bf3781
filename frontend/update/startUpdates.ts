import type { UpdateEvents } from "../../shared/api/update.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { APP_VERSION } from "../shell/appVersion.ts";
import { downloadedUpdate } from "../shell/desktopBridge/update.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { checkForUpdate, withoutV } from "./updateChecker.ts";

/** How often `checkForUpdate` is called. It asks the host only if the last check was at least six hours ago. */
const LOOK_INTERVAL_MS = 3_600_000;

const on = <Name extends keyof UpdateEvents>(name: Name, handler: (payload: UpdateEvents[Name]) => void) =>
  realtimeClient.on(name, handler);

export function startUpdates(): Stop {
  const { setUpdateDownloadProgress, setUpdateFailure } = useSettingsStore.getState();
  const timer = setInterval(() => void checkForUpdate(), LOOK_INTERVAL_MS);
  const stops = [
    on("update:download-progress", ({ downloaded, total }) => {
      setUpdateDownloadProgress({ downloaded, total });
      setUpdateFailure(null);
    }),
    on("update:downloaded", takeDownloaded),
    // `updateInstalling` stays: an update that is already downloaded can be installed even if a later check fails.
    on("update:error", (failure) => {
      setUpdateDownloadProgress(null);
      setUpdateFailure(failure);
    }),
    () => clearInterval(timer),
  ];
  // The update may have been downloaded before this page was loaded.
  downloadedUpdate().then(
    (update) => update && takeDownloaded(update),
    () => {},
  );
  void checkForUpdate();
  return () => {
    for (const stop of stops) stop();
  };
}

function takeDownloaded({ version, releaseDate = "" }: UpdateEvents["update:downloaded"]): void {
  const settings = useSettingsStore.getState();
  settings.setUpdateDownloadProgress(null);
  settings.setUpdateFailure(null);
  settings.setUpdateInstalling(true);
  // If the check has already told of this version, its release notes are known, which this event does not have.
  if (!version || settings.updateInfo?.version === withoutV(version)) return;
  settings.setUpdateInfo({
    version: withoutV(version),
    currentVersion: APP_VERSION,
    releaseNotes: "",
    releaseUrl: "",
    publishedAt: releaseDate,
  });
}
