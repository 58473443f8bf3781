import { pathToFileURL } from "node:url";
import type { Protocol } from "devtools-protocol";
import { isViewAddress } from "../../shared/webViews.ts";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import { WITHOUT_PEERS } from "../browser/peerConnections.ts";
import { PageFrames } from "./PageFrames.ts";
import { PageNavigation } from "./PageNavigation.ts";
import { type PageAttendant, PageQuestions } from "./PageQuestions.ts";
import { PageSurface } from "./PageSurface.ts";
import type { ViewOptions } from "./View.ts";
import type { LoginAsker, PageTarget, ViewProcess } from "./ViewProcess.ts";

/** The browser's page for a view, for as long as the page's process lives. After a crash, the view gets a new one. */
export class ViewPage {
  readonly process: ViewProcess;
  readonly targetId: string;
  readonly session: DevToolsSession;
  readonly surface: PageSurface;
  readonly frames: PageFrames;
  readonly navigation: PageNavigation;
  readonly questions: PageQuestions;
  /** Resolves with the reason, such as "closed", "crashed", "killed" or "unresponsive". */
  readonly ended: Promise<string>;
  readonly close: () => void;
  readonly #fileUrl: string | undefined;

  constructor(process: ViewProcess, target: PageTarget, { file }: ViewOptions, attendant: PageAttendant) {
    const { connection } = process;
    const { session, targetId, close } = target;
    this.process = process;
    this.targetId = targetId;
    this.session = session;
    this.close = close;
    this.#fileUrl = file && pathToFileURL(file).href;
    this.surface = new PageSurface(process, target);
    this.frames = new PageFrames(connection, process.scripts, targetId);
    this.questions = new PageQuestions(connection, session, this.frames, attendant);
    this.navigation = new PageNavigation(session, targetId, {
      allows: (url) => this.allows(url),
      isAsking: () => this.questions.isAsking,
    });

    const asker: LoginAsker = {
      hasFrame: (frameId) => this.frames.includes(frameId),
      askLogin: (site) => this.questions.askLogin(site),
    };
    process.pages.add(asker);

    let reason = "closed";
    const stops = [
      connection.on<Protocol.Target.TargetCrashedEvent>("Target.targetCrashed", (crash) => {
        if (crash.targetId !== targetId) return;
        reason = crash.status;
        close();
      }),
      connection.on<Protocol.Browser.DownloadWillBeginEvent>(
        "Browser.downloadWillBegin",
        ({ frameId }) => frameId === targetId && this.navigation.noteDownload(),
      ),
    ];
    this.navigation.hung.on(() => {
      reason = "unresponsive";
      close();
    });
    this.ended = session.ended.then(() => {
      for (const stop of stops) stop();
      process.pages.delete(asker);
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
        // A page loaded from a file could otherwise read every other file of the computer.
        if (this.allows(url)) session.post("Fetch.continueRequest", { requestId });
        else session.post("Fetch.failRequest", { requestId, errorReason: "AccessDenied" });
      },
    );
    await Promise.all([
      this.frames.prepare(session),
      // The network events only tell why a page has not loaded, so the browser need not keep the content of any
      // response.
      session.send("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1, maxPostDataSize: 1 }),
      this.#fileUrl && session.send("Fetch.enable", { patterns: [{ urlPattern: "file:*" }] }),
      this.#fileUrl && session.send("Page.addScriptToEvaluateOnNewDocument", { source: WITHOUT_PEERS }),
    ]);
  }
}

/** Compares the decoded addresses, since the browser and Node.js escape different characters of a path. */
function isSameFile(url: string, fileUrl: string): boolean {
  try {
    return decodeURIComponent(url.replace(/[?#].*/, "")) === decodeURIComponent(fileUrl);
  } catch {
    return false;
  }
}
