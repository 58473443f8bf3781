import {
  checkForUpdates,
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

/** Ends the program and starts the downloaded version; fails when there is none. */
export async function relaunchApp(): Promise<void> {
  await callRoute(relaunchIntoUpdate, {});
}
