import { Signal } from "../../shared/Signal.ts";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { PageFiles } from "./PageFiles.ts";

interface PausedRequest {
  requestId: string;
  request: { url: string; headers: Record<string, string> };
  resourceType: string;
  frameId: string;
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseHeaders?: { name: string; value: string }[];
}

/**
 * Stands between a window's page and the network: serves the page's own origin, keeps the window from
 * leaving it, and lets the page read answers of hosts that name no allowed origin.
 */
export class PageRequests {
  /** An address for which the page tried to leave its own origin. */
  readonly leaveRefused = new Signal<string>();
  readonly #session: DevToolsSession;
  readonly #origin: string;
  readonly #pages: PageFiles;
  readonly #framePages = new Map<string, PageFiles>();
  #topFrame = "";
  #prepared: Promise<unknown> = Promise.resolve();

  constructor(session: DevToolsSession, origin: string, pages: PageFiles) {
    this.#session = session;
    this.#origin = origin;
    this.#pages = pages;
  }

  /** The files that the page asks for wait until the window is prepared for them. */
  async start(prepared: Promise<unknown>): Promise<void> {
    this.#prepared = prepared;
    this.#session.on<PausedRequest>("Fetch.requestPaused", (paused) => void this.#handle(paused));
    this.#session
      .send<{ frameTree: { frame: { id: string } } }>("Page.getFrameTree")
      .then(({ frameTree }) => {
        this.#topFrame = frameTree.frame.id;
      })
      .catch(() => {});
    await this.#intercept();
  }

  /** From now on serves the origin of a child frame too. */
  async serveFrames(origin: string, pages: PageFiles): Promise<void> {
    const known = this.#framePages.has(origin);
    this.#framePages.set(origin, pages);
    if (!known) await this.#intercept();
  }

  async #intercept(): Promise<void> {
    const origins = [this.#origin, ...this.#framePages.keys()];
    await this.#session.send("Fetch.enable", {
      patterns: [
        ...origins.map((origin) => ({ urlPattern: `${origin}/*`, requestStage: "Request" })),
        { urlPattern: "*", resourceType: "Document", requestStage: "Request" },
        // A secure page reaches other hosts over https only; the host on the loopback address, over plain
        // http, sets its own headers and is not slowed down here.
        { urlPattern: "https://*", requestStage: "Response" },
      ],
    });
  }

  async #handle(paused: PausedRequest): Promise<void> {
    const { requestId, request, responseStatusCode, responseErrorReason } = paused;
    const url = new URL(request.url);
    const framePages = paused.frameId === this.#topFrame ? undefined : this.#framePages.get(url.origin);
    if (url.origin === this.#origin) {
      // The document itself must not wait: while it is asked for, the browser may hold back the very commands
      // that prepare the window, and then neither would ever arrive.
      if (paused.resourceType !== "Document") await this.#prepared;
      await this.#serve(requestId, this.#pages, url.pathname);
    } else if (framePages) {
      await this.#serve(requestId, framePages, url.pathname);
    } else if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
      this.#allowReading(paused);
    } else if (paused.resourceType === "Document" && paused.frameId === this.#topFrame) {
      this.#session.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      this.leaveRefused.emit(request.url);
    } else {
      this.#session.post("Fetch.continueRequest", { requestId });
    }
  }

  async #serve(requestId: string, pages: PageFiles, path: string): Promise<void> {
    const file = await pages.get(path);
    this.#session.post("Fetch.fulfillRequest", {
      requestId,
      responseCode: file ? 200 : 404,
      responseHeaders: file?.headers ?? [],
      body: file?.body ?? "",
    });
  }

  #allowReading({ requestId, request, responseStatusCode, responseHeaders = [] }: PausedRequest): void {
    const origin = request.headers.Origin ?? request.headers.origin;
    const named = responseHeaders.some(({ name }) => name.toLowerCase() === "access-control-allow-origin");
    // Frames with pages from elsewhere do not gain the right.
    if (origin !== this.#origin || named || responseStatusCode === undefined) {
      this.#session.post("Fetch.continueResponse", { requestId });
      return;
    }
    this.#session.post("Fetch.continueResponse", {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: [...responseHeaders, { name: "Access-Control-Allow-Origin", value: "*" }],
    });
  }
}
