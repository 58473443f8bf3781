import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { Signal } from "../../shared/Signal.ts";
import type { FrameHelper, FrameReport } from "../../shared/webViews.ts";
import { type DevToolsConnection, DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { WindowRequest } from "./View.ts";

export interface PageScripts {
  /** The code of `bridge/viewPage/`. Runs in every frame, in an isolated world that the frame's scripts can't reach. */
  helper: string;
  /** The code of `bridge/viewWrappers/`. Runs among the frame's own scripts. */
  wrappers: string;
}

/** One document in a frame, and how to reach the script that we run there. */
export interface Frame {
  id: string;
  session: DevToolsSession;
  contextId: number;
  /** Reported by the browser, so the page can't fake it. */
  origin: string;
}

export interface FileChooser {
  session: DevToolsSession;
  backendNodeId: number;
}

const WORLD = "tavo-view";
const BINDING = "tavoViewReport";

/** All frames of a page, with our scripts in each. A frame of another site has a DevTools session of its own. */
export class PageFrames {
  readonly reported = new Signal<{ frame: Frame; report: FrameReport }>();
  readonly windowRequested = new Signal<WindowRequest>();
  /**
   * Emits the address of a link for which the browser opens a tab by itself. Such a tab doesn't tell which page has
   * opened it.
   */
  readonly tabOpened = new Signal<string>();
  readonly fileChooserOpened = new Signal<FileChooser>();
  readonly #connection: DevToolsConnection;
  readonly #scripts: PageScripts;
  readonly #topId: string;
  readonly #frames = new Map<string, Frame>();
  /** All frames since the page loaded, removed ones too: sites often remove a frame once it has started a download. */
  readonly #seen = new Set<string>();
  readonly #outer = new Map<DevToolsSession, { session: DevToolsSession; frameId: string }>();

  constructor(connection: DevToolsConnection, scripts: PageScripts, topId: string) {
    this.#connection = connection;
    this.#scripts = scripts;
    this.#topId = topId;
  }

  get top(): Frame | undefined {
    return this.#frames.get(this.#topId);
  }

  get all(): Frame[] {
    return [...this.#frames.values()];
  }

  includes(frameId: string): boolean {
    return frameId === this.#topId || this.#seen.has(frameId);
  }

  async prepare(session: DevToolsSession): Promise<void> {
    this.#listen(session);
    const { helper, wrappers } = this.#scripts;
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      session.send("Runtime.addBinding", { name: BINDING, executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: helper, worldName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: wrappers }),
      session.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
      session.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  #listen(session: DevToolsSession): void {
    const origins = new Map<string, string>();
    const forget = (gone: (frame: Frame) => boolean) => {
      for (const frame of this.#frames.values()) {
        if (frame.session === session && gone(frame)) this.#frames.delete(frame.id);
      }
    };
    session.on<Protocol.Runtime.ExecutionContextCreatedEvent>(
      "Runtime.executionContextCreated",
      ({ context }) => {
        const id: string = context.auxData.frameId;
        // Only the context of the frame's own scripts has its origin, not our isolated one.
        if (context.auxData.isDefault) origins.set(id, context.origin);
        else if (context.name === WORLD) {
          this.#frames.set(id, {
            id,
            session,
            contextId: context.id,
            get origin() {
              return origins.get(id) ?? "";
            },
          });
        }
      },
    );
    session.on<Protocol.Runtime.ExecutionContextDestroyedEvent>(
      "Runtime.executionContextDestroyed",
      (event) => forget(({ contextId }) => contextId === event.executionContextId),
    );
    session.on("Runtime.executionContextsCleared", () => {
      origins.clear();
      forget(() => true);
    });
    void session.ended.then(() => {
      this.#outer.delete(session);
      forget(() => true);
    });
    session.on<Protocol.Runtime.BindingCalledEvent>("Runtime.bindingCalled", (call) => {
      const frame = [...this.#frames.values()].find(
        (frame) => frame.session === session && frame.contextId === call.executionContextId,
      );
      if (frame && call.name === BINDING) this.reported.emit({ frame, report: JSON.parse(call.payload) });
    });
    session.on<Protocol.Page.FrameAttachedEvent>("Page.frameAttached", ({ frameId }) =>
      this.#seen.add(frameId),
    );
    session.on<Protocol.Page.FrameNavigatedEvent>("Page.frameNavigated", ({ frame }) => {
      if (frame.id === this.#topId) this.#seen.clear();
    });
    session.on<Protocol.Page.WindowOpenEvent>("Page.windowOpen", ({ url, userGesture }) =>
      this.windowRequested.emit({ url, byHand: userGesture }),
    );
    session.on<Protocol.Page.FrameRequestedNavigationEvent>(
      "Page.frameRequestedNavigation",
      ({ disposition, url }) => {
        if (disposition === "newTab" || disposition === "newWindow") this.tabOpened.emit(url);
      },
    );
    session.on<Protocol.Page.FileChooserOpenedEvent>("Page.fileChooserOpened", ({ backendNodeId }) => {
      if (backendNodeId) this.fileChooserOpened.emit({ session, backendNodeId });
    });
    session.on<Protocol.Target.AttachedToTargetEvent>(
      "Target.attachedToTarget",
      ({ sessionId, targetInfo }) => {
        const inner = new DevToolsSession(this.#connection, sessionId);
        void session.ended.then(() => this.#connection.endSession(sessionId));
        if (targetInfo.type === "iframe") {
          this.#outer.set(inner, { session, frameId: targetInfo.targetId });
          this.prepare(inner).catch(() => {});
          inner.post("Runtime.runIfWaitingForDebugger");
        } else {
          // This is a worker. Detach from it once it runs: the browser never stops an idle worker while a session is
          // attached to it.
          inner
            .send("Runtime.runIfWaitingForDebugger")
            .catch(() => {})
            .then(() => session.post("Target.detachFromTarget", { sessionId }));
        }
      },
    );
  }

  /**
   * Calls a function of our script in the frame. Returns undefined if the frame's document is gone, since its context
   * id may belong to another site's document by now.
   */
  async call<Name extends keyof FrameHelper>(
    frame: Frame,
    name: Name,
    ...args: Parameters<FrameHelper[Name]>
  ): Promise<ReturnType<FrameHelper[Name]> | undefined> {
    if (this.#frames.get(frame.id) !== frame) return undefined;
    const answer = await frame.session
      .send<Protocol.Runtime.CallFunctionOnResponse>("Runtime.callFunctionOn", {
        functionDeclaration: "function (name, args) { return tavoViewHelper[name](...args); }",
        executionContextId: frame.contextId,
        arguments: [{ value: name }, { value: args }],
        returnByValue: true,
      })
      .catch(() => undefined);
    return answer?.result.value;
  }

  /**
   * Finds the frame that has the keyboard, starting at the top. Each frame names the one inside it that has the focus.
   * If frames could claim the keyboard themselves, any of them could get what the user pastes.
   */
  async withKeyboard(frame = this.top): Promise<Frame | undefined> {
    if (!frame) return undefined;
    const { session, contextId } = frame;
    const { result } = await session.send<Protocol.Runtime.EvaluateResponse>("Runtime.evaluate", {
      expression: "tavoViewHelper.focusedFrame()",
      contextId,
    });
    const { objectId } = result;
    if (!objectId) return frame;
    const { node } = await session.send<Protocol.DOM.DescribeNodeResponse>("DOM.describeNode", { objectId });
    session.post("Runtime.releaseObject", { objectId });
    const inner = this.#frames.get(node.frameId ?? "");
    return inner && this.withKeyboard(inner);
  }

  /** Converts a place within a frame to coordinates of the top frame's viewport. */
  async locate(frame: Frame, place: Rectangle): Promise<Rectangle> {
    let { x, y } = place;
    let step: { session: DevToolsSession; frameId: string } | undefined = { ...frame, frameId: frame.id };
    for (; step; step = this.#outer.get(step.session)) {
      const { session, frameId } = step;
      // Coordinates within a session begin at the corner of its outermost frame, so that frame adds nothing.
      if (frameId === (this.#outer.get(session)?.frameId ?? this.#topId)) continue;
      const { backendNodeId } = await session.send<Protocol.DOM.GetFrameOwnerResponse>("DOM.getFrameOwner", {
        frameId,
      });
      const { model } = await session.send<Protocol.DOM.GetBoxModelResponse>("DOM.getBoxModel", {
        backendNodeId,
      });
      x += model.content[0] ?? 0;
      y += model.content[1] ?? 0;
    }
    return { ...place, x, y };
  }
}
