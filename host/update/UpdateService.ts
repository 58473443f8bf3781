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

/** Below the 30 s for which the page waits. */
const UPDATE_CHECK_TIMEOUT_MS = 20_000;

export interface UpdateServiceOptions {
  /** The running version's folder. */
  program: string;
  feed: FeedOptions;
  emitEvent: <Name extends keyof UpdateEvents>(name: Name, payload: UpdateEvents[Name]) => void;
  quit: () => void;
  /** What the program was started with; its next version gets the same. */
  start: { args: string[]; env: Environment };
  checkTimeoutMs?: number;
}

/** The updater as the page sees it: one check at a time, and everything that happens as an event. */
export class UpdateService {
  readonly #options: UpdateServiceOptions;
  readonly #installation: Installation;
  readonly #updater: AutoUpdater;
  /** A download must not begin while the leftovers of earlier ones are removed. */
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

  /** A check that takes too long goes on, and keeps the next from starting. */
  checkForUpdates(): Promise<UpdateCheck> {
    const { checkTimeoutMs = UPDATE_CHECK_TIMEOUT_MS } = this.#options;
    return withinLimit(this.#check(), checkTimeoutMs, "Update check timed out");
  }

  downloadUpdate(): Promise<void> {
    return this.#updater.download();
  }

  /** For a page that was not there when it was announced. */
  get downloadedUpdate(): ReleaseStamp | undefined {
    const { version, releaseDate } = this.#updater.downloadedUpdate ?? {};
    return version === undefined ? undefined : { version, releaseDate };
  }

  /** Quits on a later turn of the event loop, so that the caller's answer leaves first. */
  installUpdate(): void {
    if (!this.#updater.downloadedUpdate) throw new Error("No update has been downloaded");
    if (this.#relaunches) return;
    this.#relaunches = true;
    // No sooner are the port and the browser's profile free for the next version.
    process.once("exit", () => this.#startLauncher());
    setImmediate(this.#options.quit);
  }

  /** Every orderly end installs what has been downloaded. */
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
