import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { Signal } from "../../shared/Signal.ts";
import type { FramePlacement } from "../../shared/windowLayers.ts";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import { BridgedPage, onceInOwnPage } from "./BridgedPage.ts";
import type { PageFiles } from "./PageFiles.ts";
import type { PageRequests } from "./PageRequests.ts";

export interface ChildFrameOptions {
  /** Another origin than the window's, on the same site, so that the frame can't read anything of the window's page. */
  origin: string;
  path: string;
  /** The bridge script with which the frame's page calls the host. */
  script: string;
  /** The frame's name for screen readers. */
  title: string;
  /** The files from which the frame's page is loaded. By default those of the window. */
  pages?: PageFiles;
}

/** What a child frame needs from its window. */
export interface FrameParent {
  pages: PageFiles;
  pageChanged: Signal;
  send(channel: string, payload: unknown): void;
  /** The window's current page, after the script that draws child frames was loaded into it. */
  withLayers(): Promise<{ session: DevToolsSession; requests: PageRequests }>;
}

const LOAD_LIMIT_MS = 30_000;
let nextId = 1;

/**
 * A small transparent page above the web view in a window, such as a menu. It always stays within the window, and is
 * hidden at first.
 */
export class ChildFrame extends BridgedPage {
  /** The frame has lost the keyboard, to the window's page or to another window. */
  readonly blurred = new Signal();
  /** Resolves when the frame's page has loaded for the first time. */
  readonly loaded: Promise<void>;
  readonly #id = nextId++;
  readonly #parent: FrameParent;
  readonly #options: ChildFrameOptions;
  readonly #stopFollowingParent: () => void;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = false;
  #inPage = false;
  /** Aborted when the window's page is reloaded, since the frame's element goes with it. */
  #placed = new AbortController();

  constructor(parent: FrameParent, options: ChildFrameOptions) {
    super();
    this.#parent = parent;
    this.#options = options;
    this.handle("desktop:focus", (focused: boolean) => {
      parent.send("desktop:report-state", null);
      if (!focused) this.blurred.emit();
    });
    this.loaded = this.#load();
    this.loaded.catch(() => {});
    this.#stopFollowingParent = parent.pageChanged.on(() => {
      // After a reload of the window's page, the frame has to load again. The first load waits for that page by itself.
      if (this.#inPage) this.#load().catch(() => {});
    });
  }

  async #load(): Promise<void> {
    this.#placed.abort();
    this.#placed = new AbortController();
    const { signal } = this.#placed;
    const onEnd = (undo: () => void) => {
      if (signal.aborted) undo();
      else signal.addEventListener("abort", undo);
      signal.throwIfAborted();
    };
    const { origin, path, script, title, pages = this.#parent.pages } = this.#options;
    if (!(await pages.get(new URL(path, origin).pathname))) throw new Error(`No page at ${path}`);
    const { session, requests } = await this.#parent.withLayers();
    signal.throwIfAborted();
    this.#inPage = true;
    const [frameId, { identifier }] = await Promise.all([
      this.#createElement(session, title),
      session.send<{ identifier: string }>("Page.addScriptToEvaluateOnNewDocument", {
        source: onceInOwnPage(script, origin, "frame"),
      }),
      requests.serveFrames(origin, pages),
    ]);
    onEnd(() => session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier }));
    onEnd(this.follow(session, frameId, origin));
    const stopped = Promise.withResolvers<void>();
    onEnd(
      session.on<Protocol.Page.FrameStoppedLoadingEvent>("Page.frameStoppedLoading", (frame) => {
        if (frame.frameId === frameId && this.hasPage) stopped.resolve();
      }),
    );
    this.#place({ url: origin + path });
    const late = delay(LOAD_LIMIT_MS, undefined, { signal, ref: false }).then(() => {
      throw new Error(`The page at ${path} did not load`);
    });
    await Promise.race([stopped.promise, late]);
  }

  async #createElement(session: DevToolsSession, title: string): Promise<string> {
    const { result } = await session.send<Protocol.Runtime.EvaluateResponse>("Runtime.evaluate", {
      expression: `tavoDesktopCreateFrame(${this.#id}, ${JSON.stringify(title)})`,
    });
    const { objectId } = result;
    const { node } = await session.send<Protocol.DOM.DescribeNodeResponse>("DOM.describeNode", { objectId });
    session.post("Runtime.releaseObject", { objectId });
    if (!node.frameId) throw new Error("The window's page made no frame");
    return node.frameId;
  }

  /** Sets the place in CSS pixels of the window's page. A frame that would stick out of the window is moved inside. */
  setBounds(bounds: Rectangle): void {
    this.#bounds = bounds;
    this.#place();
  }

  show({ focus = false } = {}): void {
    this.#visible = true;
    this.#place({ focus });
  }

  hide(): void {
    this.#visible = false;
    this.#place();
  }

  #place(change: Pick<FramePlacement, "url" | "focus"> = {}): void {
    const placement: FramePlacement = {
      id: this.#id,
      bounds: this.#bounds,
      visible: this.#visible,
      ...change,
    };
    this.#parent.send("frame:place", placement);
  }

  /** Removes the frame. Calls from its page are no longer answered. */
  close(): void {
    this.#stopFollowingParent();
    this.#placed.abort();
    this.#parent.send("frame:remove", this.#id);
  }
}
