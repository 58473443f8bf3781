import {
  checkForUpdates,
  downloadUpdate,
  type ReleaseStamp,
  readDownloadedUpdate,
  relaunchIntoUpdate,
  type UpdateCheck,
} from "../../../shared/api/update.ts";
import { callRoute } from "../api/localApi.ts";

export function checkUpdate(): Promise<UpdateCheck> {
  return callRoute(checkForUpdates, {});
}

export function downloadedUpdate(): Promise<ReleaseStamp | null> {
  return callRoute(readDownloadedUpdate, {});
}

/** Starts the download of the update. The call may return before the download ends; its progress comes as events. */
export async function downloadAgain(): Promise<void> {
  await callRoute(downloadUpdate, {}).catch(() => {});
}

/** Ends the program and starts the downloaded version; fails when there is none. */
export async function relaunchApp(): Promise<void> {
  await callRoute(relaunchIntoUpdate, {});
}
