import { pathToFileURL } from "node:url";
import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { isViewAddress } from "../../shared/webViews.ts";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import { PageFrames } from "./PageFrames.ts";
import { PageNavigation } from "./PageNavigation.ts";
import { type PageAttendant, PageQuestions } from "./PageQuestions.ts";
import type { ViewOptions } from "./View.ts";
import type { PageTarget, ViewProcess } from "./ViewProcess.ts";

export interface PageMetrics {
  /** Of the picture, in its own pixels. */
  width: number;
  height: number;
  /** Pixels of the picture for each CSS pixel of the page. */
  scale: number;
}

/** The page behind a view, for as long as its process lives. */
export class ViewPage {
  readonly process: ViewProcess;
  readonly targetId: string;
  readonly session: DevToolsSession;
  readonly frames: PageFrames;
  readonly navigation: PageNavigation;
  readonly questions: PageQuestions;
  /** Resolves with the way in which it has ended. */
  readonly ended: Promise<string>;
  readonly close: () => void;
  readonly #fileUrl: string | undefined;
  #metrics = "";

  constructor(process: ViewProcess, target: PageTarget, { file }: ViewOptions, attendant: PageAttendant) {
    const { connection } = process;
    const { session, targetId, close } = target;
    this.process = process;
    this.targetId = targetId;
    this.session = session;
    this.close = close;
    this.#fileUrl = file && pathToFileURL(file).href;
    this.frames = new PageFrames(connection, process.scripts, targetId);
    this.questions = new PageQuestions(connection, session, this.frames, attendant);
    this.navigation = new PageNavigation(session, targetId, {
      allows: (url) => this.allows(url),
      isAsking: () => this.questions.isAsking,
    });

    let reason = "closed";
    const stopWatching = connection.on<Protocol.Target.TargetCrashedEvent>(
      "Target.targetCrashed",
      (crash) => {
        if (crash.targetId !== targetId) return;
        reason = crash.status;
        close();
      },
    );
    this.ended = session.ended.then(() => {
      stopWatching();
      return connection.isClosed ? "killed" : reason;
    });
  }

  allows(url: string): boolean {
    return isViewAddress(url) || (this.#fileUrl !== undefined && isSameFile(url, this.#fileUrl));
  }

  async prepare(): Promise<void> {
    const { session } = this;
    session.on<Protocol.Fetch.RequestPausedEvent>(
      "Fetch.requestPaused",
      ({ requestId, request: { url } }) => {
        // A page from a file may load every other file of the computer.
        if (!url.startsWith("file:") || this.allows(url))
          session.post("Fetch.continueRequest", { requestId });
        else session.post("Fetch.failRequest", { requestId, errorReason: "AccessDenied" });
      },
    );
    await Promise.all([
      this.frames.prepare(session),
      // For the names of failures alone; no body is kept.
      session.send("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1, maxPostDataSize: 1 }),
      // The browser passes on a demand for a password only for requests that it has shown to us.
      session.send("Fetch.enable", {
        handleAuthRequests: true,
        patterns: [{ resourceType: "Document" }, { urlPattern: "file:*" }],
      }),
    ]);
  }

  /**
   * The page is laid out in CSS pixels and drawn enlarged into a surface of the picture's size. An emulated
   * density alone would leave the picture at CSS size, and its text blurred.
   */
  async setMetrics({ width, height, scale }: PageMetrics): Promise<void> {
    const metrics = `${width} ${height} ${scale}`;
    if (metrics === this.#metrics) return;
    this.#metrics = metrics;
    await Promise.all([
      this.session.send("Emulation.setDeviceMetricsOverride", {
        width: Math.ceil(width / scale),
        height: Math.ceil(height / scale),
        deviceScaleFactor: scale,
        scale,
        mobile: false,
        dontSetVisibleSize: true,
        // Sites take a small screen for a telephone's.
        screenWidth: 1920,
        screenHeight: 1080,
      }),
      this.session.send("Emulation.setVisibleSize", { width, height }),
    ]);
  }

  /** A PNG in Base64. */
  async capture(area?: Rectangle): Promise<string> {
    const { data } = await this.session.send<Protocol.Page.CaptureScreenshotResponse>(
      "Page.captureScreenshot",
      area ? { clip: { ...area, scale: 1 }, captureBeyondViewport: true } : { optimizeForSpeed: true },
    );
    return data;
  }
}

/** The browser and Node escape other characters of a path. */
function isSameFile(url: string, fileUrl: string): boolean {
  try {
    return decodeURIComponent(url.replace(/[?#].*/, "")) === decodeURIComponent(fileUrl);
  } catch {
    return false;
  }
}
