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
 * Answers or filters the requests of a window's page: serves the program's own pages, prevents the window from going to
 * another site, and lets the page read responses of servers that don't allow any origin (CORS).
 */
export class PageRequests {
  /** The page tried to go to this address, which is outside of its own origin. */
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

  /** Holds back all files of the page, except for its HTML, until `prepared` resolves. */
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

  /** Also serves the pages of a child frame with this origin from now on. */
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
        // The page's origin is https, so all other servers that it can reach are https too. Only the local host is
        // plain http: it sets its own CORS headers, and its responses are not slowed down by being paused.
        { urlPattern: "https://*", requestStage: "Response" },
      ],
    });
  }

  async #handle(paused: PausedRequest): Promise<void> {
    const { requestId, request, responseStatusCode, responseErrorReason } = paused;
    const url = new URL(request.url);
    const framePages = paused.frameId === this.#topFrame ? undefined : this.#framePages.get(url.origin);
    if (url.origin === this.#origin) {
      // The document itself must not be held back: while it loads, the browser may delay the very commands that
      // `#prepared` waits for, and both would wait for ever.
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
    // Only the program's own page may read the response, not a frame with a foreign page.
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
