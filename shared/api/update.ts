import type { FailureReport } from "../failures/Failure.ts";
import { type Done, type Nothing, route } from "./route.ts";

export interface UpdateCheck {
  currentVersion: string;
  hasUpdate: boolean;
  latestVersion?: string;
  releaseDate?: string;
  releaseName?: string;
  releaseNotes?: string;
  /**
   * The program can't update itself: it runs from its sources or in web mode, or the build names no address for
   * updates.
   */
  unavailable?: true;
}

type Outcome = Done | { ok: false; unavailable: true };

/** Looks for an update. If there is one, it is downloaded without asking the user. */
export const checkForUpdates = route<Nothing, UpdateCheck>("GET", "/update/check");
/** Answers when the download has finished. */
export const downloadUpdate = route<Nothing, Outcome>("POST", "/update/install");
/** The downloaded update that will be installed when the program ends, if there is one. */
export const readDownloadedUpdate = route<Nothing, ReleaseStamp | null>("GET", "/update/downloaded");
/** Ends the program and starts the downloaded version. */
export const relaunchIntoUpdate = route<Nothing, Outcome>("POST", "/update/relaunch");

export interface ReleaseStamp {
  version: string;
  releaseDate?: string;
}

export interface UpdateEvents {
  "update:checking": null;
  "update:available": ReleaseStamp;
  "update:not-available": null;
  "update:download-progress": { downloaded: number; total: number; bytesPerSecond: number; percent: number };
  "update:downloaded": ReleaseStamp;
  "update:error": FailureReport;
}
