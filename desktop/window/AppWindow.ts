import { setTimeout as delay } from "node:timers/promises";
import type { PageWindowState } from "../../shared/bridge.ts";
import { Signal } from "../../shared/Signal.ts";
import { type BrowserOptions, BrowserProcess } from "../browser/BrowserProcess.ts";
import { DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { PageFiles } from "./PageFiles.ts";
import { PageRequests } from "./PageRequests.ts";

export interface AppWindowOptions {
  browser: Omit<BrowserOptions, "arguments">;
  /** The window's name for the desktop. */
  name: string;
  /** The fixed origin of the page, such as "https://app.example.localhost". */
  origin: string;
  pages: PageFiles;
  /** Runs in the page before its script files; inline scripts may be earlier. Asked for while the browser starts. */
  script: () => string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

export interface WindowBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

type BrowserWindowState = "normal" | "minimized" | "maximized" | "fullscreen";
interface BrowserBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: BrowserWindowState;
}

type ChannelHandler = (...args: never[]) => unknown;

/** How often in a row a window whose browser ended by itself comes back before the program gives up. */
const MAX_RESTARTS = 3;
/** A browser that has worked this long was no failed start. */
const SETTLED_MS = 60_000;
/** A browser that may not be driven never answers; a busy computer takes its time. */
const ATTACH_LIMIT_MS = 60_000;

/** On Linux the browser's network process has no sandbox: it protects nothing there, and slows the start. */
const networkArguments = process.platform === "linux" ? ["--enable-features=NetworkServiceInProcess2"] : [];

/** The application's window: one page in a browser process of its own. */
export class AppWindow {
  /** The user asked to close the window. It stays open; whoever listens hides it or quits. */
  readonly closeRequested = new Signal();
  /** The window could not be opened, or its browser ended and could not be brought back. */
  readonly lost = new Signal<Error>();
  /** An address that the page wanted to open in another window or instead of itself. */
  readonly linkOpened = new Signal<string>();
  readonly stateChanged = new Signal<PageWindowState>();

  readonly #options: AppWindowOptions;
  readonly #handlers = new Map<string, ChannelHandler>();
  #browser: BrowserProcess | undefined;
  #session: DevToolsSession | undefined;
  #targetId = "";
  #windowId = 0;
  /** The page's own script context: calls from frames and foreign pages come from others. */
  #pageContext = 0;
  #state: PageWindowState | undefined;
  #restoreState: BrowserWindowState = "normal";
  #closing = false;

  constructor(options: AppWindowOptions) {
    this.#options = options;
  }

  /** Answers the page's calls on a channel; those that come earlier fail. */
  handle(channel: string, handler: ChannelHandler): void {
    this.#handlers.set(channel, handler);
  }

  /** Sends a message to the page; nothing happens while there is none. */
  send(channel: string, payload: unknown): void {
    this.#receive({ channel, payload });
  }

  /** What the page last told about itself, once it has loaded. */
  get state(): PageWindowState | undefined {
    return this.#state;
  }

  /**
   * Keeps the window open, also when its browser ends by itself. Resolves when the window is gone for good.
   * The browser starts at once; the page waits for `handled`, by when its channels have their handlers.
   */
  async open(handled: Promise<unknown>): Promise<void> {
    try {
      for (let restarts = 0; !this.#closing; restarts++) {
        if (restarts > MAX_RESTARTS) throw new Error("its browser ended again and again");
        const start = performance.now();
        await this.#runBrowser(handled);
        if (performance.now() - start > SETTLED_MS) restarts = 0;
      }
    } catch (error) {
      if (!this.#closing) this.lost.emit(error as Error);
    }
  }

  /** Resolves when the browser has ended; fails when it never had our page. */
  async #runBrowser(handled: Promise<unknown>): Promise<void> {
    const { browser, name, origin, width, height } = this.#options;
    const process = await BrowserProcess.launch({
      ...browser,
      // Nobody answers there yet. But the browser already starts the process that our page will run in.
      arguments: [
        `--app=${origin}/`,
        `--class=${name}`,
        `--window-size=${width},${height}`,
        ...networkArguments,
      ],
    });
    this.#browser = process;
    try {
      await handled;
      await this.#attach(process);
      await process.exited;
    } catch (error) {
      await process.close();
      throw error;
    } finally {
      this.#browser = undefined;
      this.#session = undefined;
      this.#targetId = "";
      this.#pageContext = 0;
      this.#state = undefined;
    }
  }

  async #attach({ connection, exited }: BrowserProcess): Promise<void> {
    const attached = new Promise<AttachedTarget>((resolve) => {
      connection.on<AttachedTarget>("Target.attachedToTarget", (target) => {
        if (this.#targetId === "") resolve(target);
        // A page that ours has opened: its address has been handed on, and it belongs elsewhere.
        else connection.send("Target.closeTarget", { targetId: target.targetInfo.targetId }).catch(() => {});
        this.#targetId ||= target.targetInfo.targetId;
      });
    });
    const attaching = connection.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "page" }],
    });
    // Made while the browser starts, not before.
    const { origin, pages } = this.#options;
    const script = this.#options.script();
    void pages.preload();
    const failed = Promise.race([exited, delay(ATTACH_LIMIT_MS, undefined, { ref: false })]).then(() => {
      throw new Error("the browser showed none");
    });
    await Promise.race([attaching, failed]);
    const { sessionId, targetInfo } = await Promise.race([attached, failed]);
    const { targetId } = targetInfo;
    const session = new DevToolsSession(connection, sessionId);
    this.#session = session;
    this.#listen(session);

    const requests = new PageRequests(session, origin, pages);
    requests.leaveRefused.on((url) => this.linkOpened.emit(url));
    // The window asks for its page again at once, and the page's scripts wait until all this is confirmed.
    const prepared = Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      // Nobody reads the stacks that it would record from now on, and the first costs a second parse of each script.
      session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      session.send("Runtime.addBinding", { name: "tavoDesktopCall" }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: onceInOwnPage(script, origin),
        // The document can be there before this command reaches it.
        runImmediately: true,
      }),
      this.#grantPermissions(),
    ]);
    const [{ windowId }] = await Promise.all([
      connection.send<{ windowId: number }>("Browser.getWindowForTarget", { targetId }),
      requests.start(prepared),
      session.send("Page.navigate", { url: `${origin}/` }),
      prepared,
    ]);
    this.#windowId = windowId;
  }

  /** Without them the browser asks the user, and until then every call to the host hangs. */
  async #grantPermissions(): Promise<void> {
    const grant = (permissions: string[]) =>
      this.#browser?.connection.send("Browser.grantPermissions", {
        origin: this.#options.origin,
        permissions,
      });
    const usual = ["notifications", "clipboardReadWrite", "clipboardSanitizedWrite", "audioCapture"];
    try {
      await grant([...usual, "localNetwork", "loopbackNetwork"]);
    } catch {
      // Older browsers know one permission for both networks, or none.
      await grant([...usual, "localNetworkAccess"])?.catch(() => grant(usual));
    }
  }

  #listen(session: DevToolsSession): void {
    session.on<{ context: { id: number; origin: string; auxData: { frameId: string; isDefault: boolean } } }>(
      "Runtime.executionContextCreated",
      ({ context }) => {
        const { frameId, isDefault } = context.auxData;
        // The id of a page's top frame is that of its target.
        if (isDefault && frameId === this.#targetId && context.origin === this.#options.origin) {
          this.#pageContext = context.id;
        }
      },
    );
    session.on<{ name: string; payload: string; executionContextId: number }>(
      "Runtime.bindingCalled",
      ({ name, payload, executionContextId }) => {
        if (name !== "tavoDesktopCall" || executionContextId !== this.#pageContext) return;
        const message = JSON.parse(payload) as
          | { state: PageWindowState }
          | { id: number; channel: string; args: unknown[] };
        if ("state" in message) this.#updateState(message.state);
        else void this.#answer(message.id, message.channel, message.args);
      },
    );
    session.on("Page.loadEventFired", () => {
      // Only a page that the user has touched may ask before it closes.
      session.post("Runtime.evaluate", { expression: "0", userGesture: true });
    });
    session.on<{ type: string }>("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      session.post("Page.handleJavaScriptDialog", { accept: this.#closing });
      if (!this.#closing) this.closeRequested.emit();
    });
    // Links that want a window of their own belong into the user's browser.
    session.on<{ url: string }>("Page.windowOpen", ({ url }) => this.linkOpened.emit(url));
    session.on("Inspector.targetCrashed", () => session.post("Page.reload"));
  }

  #updateState(state: PageWindowState): void {
    this.#state = state;
    const { minWidth, minHeight } = this.#options;
    if (state.width > 0 && (state.width < minWidth || state.height < minHeight)) {
      void this.#setBrowserBounds({
        width: Math.max(state.width, minWidth),
        height: Math.max(state.height, minHeight),
      });
    }
    this.stateChanged.emit(state);
  }

  async #answer(id: number, channel: string, args: unknown[]): Promise<void> {
    try {
      if (channel === "desktop:file-path") {
        this.#receive({ id, value: await this.#filePath(Number(args[0])) });
        return;
      }
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler for "${channel}"`);
      this.#receive({ id, value: await handler(...(args as never[])) });
    } catch (error) {
      this.#receive({ id, error: error instanceof Error ? error.message : String(error) });
    }
  }

  #receive(message: object): void {
    if (this.#pageContext === 0) return;
    this.#session?.post("Runtime.callFunctionOn", {
      functionDeclaration: "function (message) { globalThis.tavoDesktopReceive?.(message); }",
      executionContextId: this.#pageContext,
      arguments: [{ value: message }],
    });
  }

  async #filePath(key: number): Promise<string> {
    const session = this.#session;
    if (!session) return "";
    const { result } = await session.send<{ result: { objectId?: string } }>("Runtime.evaluate", {
      expression: `tavoDesktopFile(${key})`,
      contextId: this.#pageContext,
    });
    if (!result.objectId) return "";
    const { path } = await session.send<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
    return path;
  }

  /** Runs a script in the page and waits for its promise; nothing while there is no page. */
  async evaluate<Value>(expression: string): Promise<Value | undefined> {
    if (!this.#session || this.#pageContext === 0) return undefined;
    const { result } = await this.#session.send<{ result: { value?: Value } }>("Runtime.evaluate", {
      expression,
      contextId: this.#pageContext,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value;
  }

  async show(): Promise<void> {
    if ((await this.#browserBounds()).windowState === "minimized") {
      await this.#setBrowserBounds({ windowState: "normal" });
      if (this.#restoreState !== "normal") await this.#setBrowserBounds({ windowState: this.#restoreState });
    }
    await this.#session?.send("Page.bringToFront");
  }

  /** A browser window cannot vanish altogether: it goes to the task bar. */
  async hide(): Promise<void> {
    const { windowState = "normal" } = await this.#browserBounds();
    if (windowState === "minimized") return;
    this.#restoreState = windowState;
    // The browser refuses to minimise a full-screen window.
    if (windowState === "fullscreen") await this.#setBrowserBounds({ windowState: "normal" });
    await this.#setBrowserBounds({ windowState: "minimized" });
  }

  async maximize(): Promise<void> {
    await this.#setBrowserBounds({ windowState: "maximized" });
  }

  async isMinimized(): Promise<boolean> {
    return (await this.#browserBounds()).windowState === "minimized";
  }

  async isMaximized(): Promise<boolean> {
    return (await this.#browserBounds()).windowState === "maximized";
  }

  async bounds(): Promise<WindowBounds> {
    const { left = 0, top = 0, width = 0, height = 0 } = await this.#browserBounds();
    return { x: left, y: top, width, height };
  }

  /** Changes only what is given. */
  async setBounds({ x, y, width, height }: Partial<WindowBounds>): Promise<void> {
    await this.#setBrowserBounds({
      ...(x !== undefined && { left: x }),
      ...(y !== undefined && { top: y }),
      ...(width !== undefined && { width }),
      ...(height !== undefined && { height }),
    });
  }

  async #browserBounds(): Promise<BrowserBounds> {
    if (!this.#browser || this.#windowId === 0) return {};
    const { bounds } = await this.#browser.connection.send<{ bounds: BrowserBounds }>(
      "Browser.getWindowBounds",
      { windowId: this.#windowId },
    );
    return bounds;
  }

  async #setBrowserBounds(bounds: BrowserBounds): Promise<void> {
    if (!this.#browser || this.#windowId === 0) return;
    await this.#browser.connection.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
  }

  /** Ends the window for good. */
  async close(): Promise<void> {
    this.#closing = true;
    await this.#browser?.close();
  }
}

/** A first document may get the script twice: as it opens, perhaps without the binding, and with the command. */
function onceInOwnPage(script: string, origin: string): string {
  const own = `window === window.top && location.origin === ${JSON.stringify(origin)}`;
  return `if (${own} && window.tavoDesktopCall && !window.tavoDesktopReceive) {\n${script}\n}`;
}

interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string };
}
