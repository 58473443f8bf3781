import { existsSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import type { Download } from "../../../desktop/views/View.ts";
import { Signal } from "../../../shared/Signal.ts";
import { log } from "../../log.ts";
import { freePlace, safeName } from "./downloadPlace.ts";

const START_LIMIT_MS = 30_000;
const STALL_LIMIT_MS = 60_000;

export interface DownloadResult {
  filename: string;
  path: string;
  state: "completed";
  receivedBytes: number;
  totalBytes: number;
}

interface DownloadPlaces {
  downloadsFolder(): Promise<string>;
  /** Asks the user where to save a file; undefined when he cancels. */
  choosePath(proposal: string): Promise<string | undefined>;
}

interface Wait extends PromiseWithResolvers<DownloadResult> {
  viewId: number;
  savePath: string | undefined;
  timer: NodeJS.Timeout;
}

/** Decides where each download is saved: where the agent wants it, otherwise where the user says. */
export class BrowserDownloadManager {
  readonly started = new Signal<Download>();
  /** Emits the name of a file that the user wanted to save, when its download has failed. */
  readonly failed = new Signal<string>();
  readonly #places: DownloadPlaces;
  /** Downloads for which the agent is waiting, the oldest first. Each leaves the set when it begins. */
  readonly #waits = new Set<Wait>();
  /** By page id: the function that takes all downloads of the page, except for those in `#waits`. */
  readonly #claims = new Map<number, (file: Promise<DownloadResult>) => void>();
  /** Paths that running downloads will take, though no file lies there yet. */
  readonly #reserved = new Set<string>();
  #userDownloads = 0;

  constructor(places: DownloadPlaces) {
    this.#places = places;
  }

  /** Saves the page's next download without asking the user: at `savePath`, or else in the downloads folder. */
  waitForNextDownload(
    viewId: number,
    savePath?: string,
    timeoutMs = START_LIMIT_MS,
  ): Promise<DownloadResult> {
    const wait: Wait = {
      ...Promise.withResolvers<DownloadResult>(),
      viewId,
      savePath: savePath ? resolve(savePath) : undefined,
      timer: setTimeout(
        () => this.#take(wait)?.reject(new Error(`等待下载开始超时（${timeoutMs}ms）`)),
        timeoutMs,
      ),
    };
    this.#waits.add(wait);
    return wait.promise;
  }

  cancelNextDownload(viewId: number, reason: Error): void {
    this.#takeOldest(viewId)?.reject(reason);
  }

  /** Saves all the page's downloads in the downloads folder without asking, until the returned function is called. */
  claimDownloads(viewId: number, take: (file: Promise<DownloadResult>) => void): () => void {
    this.#claims.set(viewId, take);
    return () => {
      if (this.#claims.get(viewId) === take) this.#claims.delete(viewId);
    };
  }

  receive(download: Download): void {
    const wait = this.#takeOldest(download.viewId);
    const claim = this.#claims.get(download.viewId);
    if (wait) this.#saveForAgent(download, wait.savePath).then(wait.resolve, wait.reject);
    else if (claim) claim(this.#saveForAgent(download, undefined));
    else void this.#saveForUser(download);
    this.started.emit(download);
  }

  get isSavingForUser(): boolean {
    return this.#userDownloads > 0;
  }

  dispose(): void {
    for (const wait of this.#waits) this.#take(wait)?.reject(new Error("浏览器下载管理器已关闭"));
  }

  #takeOldest(viewId: number): Wait | undefined {
    return this.#take([...this.#waits].find((wait) => wait.viewId === viewId));
  }

  #take(wait: Wait | undefined): Wait | undefined {
    if (!wait) return undefined;
    clearTimeout(wait.timer);
    this.#waits.delete(wait);
    return wait;
  }

  async #saveForAgent(download: Download, savePath: string | undefined): Promise<DownloadResult> {
    const filename = safeName(download.fileName);
    const path = savePath ?? this.#reserveFreePath(await this.#places.downloadsFolder(), filename);
    let hasStalled = false;
    const watchdog = setTimeout(() => {
      hasStalled = true;
      download.cancel();
    }, STALL_LIMIT_MS);
    const stopWatching = download.progressed.on(() => watchdog.refresh());
    try {
      const state = await download.saveAs(path);
      if (state !== "completed") throw new Error(`下载未完成：${hasStalled ? "interrupted" : state}`);
      return {
        filename,
        path,
        state,
        receivedBytes: download.receivedBytes,
        totalBytes: download.totalBytes,
      };
    } finally {
      stopWatching();
      clearTimeout(watchdog);
      this.#reserved.delete(path);
    }
  }

  #reserveFreePath(folder: string, fileName: string): string {
    const path = freePlace(folder, fileName, (place) => existsSync(place) || this.#reserved.has(place));
    this.#reserved.add(path);
    return path;
  }

  async #saveForUser(download: Download): Promise<void> {
    const fileName = safeName(download.fileName);
    this.#userDownloads++;
    try {
      const proposal = join(await this.#places.downloadsFolder(), fileName);
      const path = await this.#places.choosePath(proposal);
      if (!path) download.cancel();
      else if ((await download.saveAs(path)) === "interrupted") this.failed.emit(basename(path));
    } catch (error) {
      log("browser-panel", "A download was not saved:", error);
      download.cancel();
      this.failed.emit(fileName);
    } finally {
      this.#userDownloads--;
    }
  }
}
