import type { DevToolsRelay } from "../browser/DevToolsRelay.ts";
import type { AppWindow } from "../window/AppWindow.ts";
import { Stage } from "./Stage.ts";
import type { Download, PermissionRequest, View, ViewOptions, ViewStage, Views } from "./View.ts";
import { ViewDownloads } from "./ViewDownloads.ts";
import { ViewProcess, type ViewProcessOptions } from "./ViewProcess.ts";
import { WebView } from "./WebView.ts";

export interface ViewBrowserOptions extends ViewProcessOptions {
  /** Where downloads are kept until it is known where to save them. Emptied when the host first starts the browser. */
  downloadsFolder: string;
}

/** The headless browser in which all views run. If it crashes, the next load starts it again. */
export class ViewBrowser implements Views {
  readonly #options: ViewBrowserOptions;
  readonly #views = new Set<WebView>();
  readonly #stages = new WeakMap<AppWindow, Stage>();
  readonly #downloads: ViewDownloads;
  #permit: ((request: PermissionRequest) => Promise<boolean>) | undefined;
  #process: Promise<ViewProcess> | undefined;
  #closed = false;

  constructor(options: ViewBrowserOptions) {
    this.#options = options;
    this.#downloads = new ViewDownloads(options.downloadsFolder, this.#views);
  }

  createView(options: ViewOptions = {}): View {
    const view: WebView = new WebView(options, {
      process: () => this.#running(),
      permit: async (request) => (await this.#permit?.(request)) ?? false,
      forget: () => this.#views.delete(view),
    });
    this.#views.add(view);
    view.windowRequested.on(({ url }) => this.#downloads.noteWindowRequest(view, url));
    return view;
  }

  stageIn(window: AppWindow): ViewStage {
    const stage = this.#stages.get(window) ?? new Stage(window);
    this.#stages.set(window, stage);
    return stage;
  }

  handleDownloads(handler: (download: Download) => void): () => void {
    return this.#downloads.handle(handler);
  }

  handlePermissions(handler: (request: PermissionRequest) => Promise<boolean>): () => void {
    this.#permit = handler;
    return () => {
      if (this.#permit === handler) this.#permit = undefined;
    };
  }

  async start(): Promise<void> {
    await this.#running();
  }

  async relay(send: (message: string) => void): Promise<DevToolsRelay> {
    return (await this.#running()).relay(send);
  }

  #running(): Promise<ViewProcess> {
    if (this.#closed) return Promise.reject(new Error("The view browser has been closed"));
    if (this.#process) return this.#process;
    const starting = ViewProcess.start(this.#options, (connection) => this.#downloads.connect(connection));
    const forget = () => {
      this.#process = undefined;
    };
    starting.then(({ ended }) => ended.then(forget), forget);
    this.#process = starting;
    return starting;
  }

  async close(): Promise<void> {
    this.#closed = true;
    for (const view of this.#views) view.close();
    const process = await this.#process?.catch(() => undefined);
    await process?.close();
    await this.#downloads.clear();
  }
}
