import { join } from "node:path";
import spawn from "cross-spawn";
import type { Environment } from "../../desktop/system/runProcess.ts";
import { withinLimit } from "../../desktop/system/withinLimit.ts";
import { AutoUpdater } from "../../desktop/update/AutoUpdater.ts";
import { Installation } from "../../desktop/update/Installation.ts";
import { type FeedOptions, UpdateFeed } from "../../desktop/update/UpdateFeed.ts";
import type { ReleaseStamp, UpdateCheck, UpdateEvents } from "../../shared/api/update.ts";
import { Failure, reportOf } from "../../shared/failures/Failure.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { log } from "../log.ts";

/** Shorter than the 30 s for which the page waits for the answer. */
const UPDATE_CHECK_TIMEOUT_MS = 20_000;

export interface UpdateServiceOptions {
  /** The folder of the running version. */
  program: string;
  feed: FeedOptions;
  emitEvent: <Name extends keyof UpdateEvents>(name: Name, payload: UpdateEvents[Name]) => void;
  quit: () => void;
  /** Arguments and variables with which the program was started. The new version is started with the same. */
  start: { args: string[]; env: Environment };
  checkTimeoutMs?: number;
}

/**
 * Checks for updates, downloads and installs them for the page, and reports each step as an event. Only one check runs
 * at a time.
 */
export class UpdateService {
  readonly #options: UpdateServiceOptions;
  readonly #installation: Installation;
  readonly #updater: AutoUpdater;
  /** Resolves when leftovers of earlier downloads are removed. No download may begin before that. */
  readonly #swept: Promise<void>;
  #isChecking = false;
  #relaunches = false;

  constructor(options: UpdateServiceOptions) {
    const { program, feed, emitEvent } = options;
    this.#options = options;
    this.#installation = new Installation(program);
    this.#swept = this.#installation.sweep().catch((error) => log("update", "Old versions stay:", error));
    const updater = new AutoUpdater(new UpdateFeed(feed), this.#installation);
    this.#updater = updater;
    updater.checking.on(() => emitEvent("update:checking", null));
    updater.available.on(({ version, releaseDate }) =>
      emitEvent("update:available", { version, releaseDate }),
    );
    updater.notAvailable.on(() => emitEvent("update:not-available", null));
    updater.progress.on((progress) => emitEvent("update:download-progress", progress));
    updater.downloaded.on(({ version, releaseDate }) =>
      emitEvent("update:downloaded", { version, releaseDate }),
    );
    updater.failed.on((error) => {
      log("update", messageOf(error));
      const isFull = (error as NodeJS.ErrnoException).code === "ENOSPC";
      emitEvent("update:error", reportOf(isFull ? new Failure("files.diskFull") : error));
    });
  }

  /** Fails when the check takes too long. The check itself still goes on, and until it ends no other can begin. */
  checkForUpdates(): Promise<UpdateCheck> {
    const { checkTimeoutMs = UPDATE_CHECK_TIMEOUT_MS } = this.#options;
    return withinLimit(this.#check(), checkTimeoutMs, "Update check timed out");
  }

  downloadUpdate(): Promise<void> {
    return this.#updater.download();
  }

  /** The version that is ready to be installed, for a page that had not loaded yet when it was announced. */
  get downloadedUpdate(): ReleaseStamp | undefined {
    const { version, releaseDate } = this.#updater.downloadedUpdate ?? {};
    return version === undefined ? undefined : { version, releaseDate };
  }

  /**
   * Quits, and then starts the new version. It quits on a later turn of the event loop, so that the caller's answer is
   * sent first.
   */
  installUpdate(): void {
    if (!this.#updater.downloadedUpdate) throw new Error("No update has been downloaded");
    if (this.#relaunches) return;
    this.#relaunches = true;
    // Not before "exit", when the port and the browser's profile are free for the next version.
    process.once("exit", () => this.#startLauncher());
    setImmediate(this.#options.quit);
  }

  /** Installs a downloaded update. This runs whenever the program quits in an orderly way. */
  async stop(): Promise<void> {
    await this.#updater.install().catch((error) => log("update", "The update was not installed:", error));
  }

  async #check(): Promise<UpdateCheck> {
    if (this.#isChecking) throw new Error("Update check already in progress");
    this.#isChecking = true;
    try {
      await this.#swept;
      const { release, isNewer } = await this.#updater.check();
      const { version: latestVersion, releaseDate, releaseName, releaseNotes } = release;
      const currentVersion = this.#installation.runningVersion;
      return { currentVersion, hasUpdate: isNewer, latestVersion, releaseDate, releaseName, releaseNotes };
    } finally {
      this.#isChecking = false;
    }
  }

  #startLauncher(): void {
    const { feed, start } = this.#options;
    const launcher = join(this.#installation.root, feed.platform === "win32" ? "tavoagent.cmd" : "tavoagent");
    spawn(launcher, start.args, { env: start.env, detached: true, stdio: "ignore", windowsHide: true });
  }
}
