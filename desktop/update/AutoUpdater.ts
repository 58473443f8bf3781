import compare from "semver/functions/compare.js";
import { Signal } from "../../shared/Signal.ts";
import type { Installation } from "./Installation.ts";
import type { Release, UpdateFeed } from "./UpdateFeed.ts";

export interface DownloadProgress {
  downloaded: number;
  total: number;
  bytesPerSecond: number;
  percent: number;
}

const PROGRESS_INTERVAL_MS = 200;

/** Checks for new versions, downloads a newer one at once, and installs it when the program ends. */
export class AutoUpdater {
  readonly checking = new Signal();
  readonly available = new Signal<Release>();
  readonly notAvailable = new Signal();
  readonly progress = new Signal<DownloadProgress>();
  readonly downloaded = new Signal<Release>();
  readonly failed = new Signal<unknown>();

  readonly #feed: UpdateFeed;
  readonly #installation: Installation;
  #found: Release | undefined;
  #download: Promise<void> | undefined;
  /** The downloaded version, which will be installed when the program ends. */
  #waiting: Release | undefined;

  constructor(feed: UpdateFeed, installation: Installation) {
    this.#feed = feed;
    this.#installation = installation;
  }

  get downloadedUpdate(): Release | undefined {
    return this.#waiting;
  }

  async check(): Promise<{ release: Release; isNewer: boolean }> {
    this.checking.emit();
    const release = await this.#reporting(this.#feed.latest());
    const isNewer = compare(release.version, this.#installation.runningVersion) > 0;
    this.#found = isNewer ? release : undefined;
    if (isNewer) {
      this.available.emit(release);
      this.download().catch(() => {});
    } else this.notAvailable.emit();
    return { release, isNewer };
  }

  /** Downloads the version that the last check has found. If a download is already running, this waits for that one. */
  download(): Promise<void> {
    this.#download ??= this.#reporting(this.#fetch(this.#found)).finally(() => {
      this.#download = undefined;
    });
    return this.#download;
  }

  /** Called when the program ends. Does nothing if no update was downloaded. */
  async install(): Promise<void> {
    if (this.#waiting) await this.#installation.activate(this.#waiting.version);
  }

  async #fetch(release: Release | undefined): Promise<void> {
    if (!release) throw new Error("No update has been found");
    if (!this.#installation.has(release.version)) {
      await this.#installation.add(release, (path) =>
        this.#feed.download(release, path, this.#progressReporter(release.size)),
      );
    }
    this.#waiting = release;
    this.downloaded.emit(release);
  }

  #progressReporter(total: number): (downloaded: number) => void {
    const start = performance.now();
    let reported = Number.NEGATIVE_INFINITY;
    return (downloaded) => {
      const now = performance.now();
      if (downloaded < total && now - reported < PROGRESS_INTERVAL_MS) return;
      reported = now;
      const bytesPerSecond = Math.round((downloaded * 1000) / Math.max(now - start, 1));
      this.progress.emit({ downloaded, total, bytesPerSecond, percent: (downloaded / total) * 100 });
    };
  }

  #reporting<Value>(work: Promise<Value>): Promise<Value> {
    return work.catch((error) => {
      this.failed.emit(error);
      throw error;
    });
  }
}
