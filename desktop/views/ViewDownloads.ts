import { randomUUID } from "node:crypto";
import { copyFile, mkdir, open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { Signal } from "../../shared/Signal.ts";
import type { DevToolsConnection } from "../browser/DevToolsConnection.ts";
import { renameWhenFree } from "../system/renameWhenFree.mjs";
import type { Download, DownloadEnd } from "./View.ts";
import type { WebView } from "./WebView.ts";

type DownloadSource = Pick<Download, "viewId" | "emptyViewId" | "url" | "fileName">;

/**
 * Passes the downloads of all views to the handler. The browser can neither pause a download nor be told its path, so
 * each goes into a temporary folder first.
 */
export class ViewDownloads {
  readonly #folder: string;
  readonly #views: ReadonlySet<WebView>;
  /** The last address that each view wanted to open in another window. */
  readonly #windowRequests = new WeakMap<WebView, string>();
  #handler: ((download: Download) => void) | undefined;
  #emptied: Promise<void> | undefined;

  constructor(folder: string, views: ReadonlySet<WebView>) {
    this.#folder = folder;
    this.#views = views;
  }

  handle(handler: (download: Download) => void): () => void {
    this.#handler = handler;
    return () => {
      if (this.#handler === handler) this.#handler = undefined;
    };
  }

  noteWindowRequest(view: WebView, url: string): void {
    this.#windowRequests.set(view, url);
  }

  async connect(connection: DevToolsConnection): Promise<void> {
    const running = new Map<string, StagedDownload>();
    connection.on<Protocol.Browser.DownloadWillBeginEvent>("Browser.downloadWillBegin", (event) => {
      const { guid } = event;
      const stop = () => connection.send("Browser.cancelDownload", { guid }).catch(() => {});
      const view = [...this.#views].find(({ page }) => page?.frames.includes(event.frameId));
      // Downloads are switched off for isolated views, so the browser has already refused this one.
      if (view?.isIsolated) return;
      const download = new StagedDownload(this.#sourceOf(view, event), join(this.#folder, guid), stop);
      running.set(guid, download);
      if (this.#handler) this.#handler(download);
      // A download without a view comes from a page that an outside program has opened, and that program handles it.
      else if (view) download.cancel();
    });
    connection.on<Protocol.Browser.DownloadProgressEvent>("Browser.downloadProgress", (progress) => {
      running.get(progress.guid)?.update(progress);
      if (progress.state !== "inProgress") running.delete(progress.guid);
    });
    void connection.closed.then(() => {
      for (const download of running.values()) download.end("interrupted");
    });
    // Removes what an earlier run of the host has left after a crash. Not done when only the browser was restarted: a
    // finished download may still have to be saved.
    this.#emptied ??= this.clear();
    await this.#emptied;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await connection.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      downloadPath: this.#folder,
      eventsEnabled: true,
    });
  }

  #sourceOf(
    view: WebView | undefined,
    { url, suggestedFilename }: Protocol.Browser.DownloadWillBeginEvent,
  ): DownloadSource {
    const wanted = view?.page?.navigation.firstAddress;
    const opener = [...this.#views].findLast(
      (other) => wanted !== undefined && this.#windowRequests.get(other) === wanted,
    );
    if (opener) this.#windowRequests.delete(opener);
    return {
      viewId: (opener ?? view)?.id ?? 0,
      emptyViewId: opener && view?.id,
      url,
      fileName: suggestedFilename,
    };
  }

  async clear(): Promise<void> {
    await rm(this.#folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

class StagedDownload implements Download {
  readonly viewId: number;
  readonly emptyViewId: number | undefined;
  readonly url: string;
  readonly fileName: string;
  readonly progressed = new Signal();
  receivedBytes = 0;
  totalBytes = 0;
  readonly #file: string;
  readonly #stop: () => void;
  readonly #ended = Promise.withResolvers<DownloadEnd>();
  #cancelled = false;

  constructor(source: DownloadSource, file: string, stop: () => void) {
    this.viewId = source.viewId;
    this.emptyViewId = source.emptyViewId;
    this.url = source.url;
    this.fileName = source.fileName;
    this.#file = file;
    this.#stop = stop;
  }

  update({ receivedBytes, totalBytes, state }: Protocol.Browser.DownloadProgressEvent): void {
    const progressed = receivedBytes > this.receivedBytes;
    this.receivedBytes = receivedBytes;
    this.totalBytes = totalBytes;
    if (progressed) this.progressed.emit();
    // The browser says "canceled" both when the host has stopped a download and when the connection broke. `cancel` has
    // already called `end` in the first case.
    if (state !== "inProgress") this.end(state === "completed" ? state : "interrupted");
  }

  end(state: DownloadEnd): void {
    this.#ended.resolve(state);
    if (state !== "completed" || this.#cancelled) void this.#discard();
  }

  async saveAs(path: string): Promise<DownloadEnd> {
    const state = await this.#ended.promise;
    if (this.#cancelled) return "cancelled";
    if (state !== "completed") return state;
    try {
      await moveFile(this.#file, path);
      return state;
    } finally {
      await this.#discard();
    }
  }

  cancel(): void {
    this.#cancelled = true;
    this.#stop();
    this.end("cancelled");
  }

  async #discard(): Promise<void> {
    // If a file can't be deleted because it is still open, it goes later with the whole folder.
    for (const file of [this.#file, `${this.#file}.crdownload`])
      await rm(file, { force: true }).catch(() => {});
  }
}

/** Moves the file so that `to` never holds half of it, even on another disk. */
async function moveFile(from: string, to: string): Promise<void> {
  // The user's downloads folder may not exist.
  await mkdir(dirname(to), { recursive: true });
  try {
    return await renameWhenFree(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
  }
  const copy = `${to}.${randomUUID()}.tmp`;
  try {
    await copyFile(from, copy);
    const file = await open(copy, "r+");
    await file.sync().finally(() => file.close());
    await renameWhenFree(copy, to);
  } finally {
    await rm(copy, { force: true });
  }
}
