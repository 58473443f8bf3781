import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { BrowserProcess } from "../browser/BrowserProcess.ts";
import { type DevToolsConnection, DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { PageScripts } from "./PageFrames.ts";

export interface ViewProcessOptions {
  program: string;
  /** Holds the user's logins. */
  profile: string;
  scripts: () => PageScripts;
  /** Ports of this computer from which no view may load. */
  closedPorts: number[];
  /** What the same program calls itself when it has a window. Without it the start takes twice as long. */
  userAgent?: (() => Promise<string | undefined>) | undefined;
}

export interface PageTarget {
  targetId: string;
  session: DevToolsSession;
  close(): void;
}

const START_LIMIT_MS = 60_000;

const viewArguments = [
  "--no-startup-window",
  // A person uses these pages. Sites refuse a sign-in to a browser that calls itself a robot, and hide their
  // menus from one that has no mouse.
  "--disable-blink-features=AutomationControlled",
  "--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4",
  // Each view has its own scale.
  "--force-device-scale-factor=1",
  "--disable-auto-reload",
];

/** Each would put another document, or another target, into a view without a load. */
const disabledFeatures = ["BackForwardCache", "Prerender2"];

/** One run of the view browser. */
export class ViewProcess {
  readonly connection: DevToolsConnection;
  readonly scripts: PageScripts;
  readonly debuggingPort: number;
  /** Resolves when it can no longer be reached. */
  readonly ended: Promise<void>;
  readonly #browser: BrowserProcess;
  /** Pages that nobody has opened: ours, or those of an outside program. */
  readonly #unclaimed = new Map<string, DevToolsSession>();
  readonly #creations = new Set<Promise<unknown>>();

  private constructor(browser: BrowserProcess, debuggingPort: number, scripts: PageScripts) {
    this.#browser = browser;
    this.connection = browser.connection;
    this.debuggingPort = debuggingPort;
    this.scripts = scripts;
    this.ended = Promise.race([browser.exited, browser.connection.closed]);
  }

  /** `prepare` has the browser before any page is in it. */
  static async start(
    options: ViewProcessOptions,
    prepare: (connection: DevToolsConnection) => Promise<void>,
  ): Promise<ViewProcess> {
    const scripts = options.scripts();
    const { browser, port } = await launch(options, await options.userAgent?.().catch(() => undefined));
    const process = new ViewProcess(browser, port, scripts);
    try {
      await Promise.all([
        process.#closePorts([port, ...options.closedPorts]),
        process.#watchTargets(),
        prepare(browser.connection),
        // Granted to every site by default. What a page copies reaches the user by way of its stage.
        browser.connection.send("Browser.setPermission", {
          permission: { name: "clipboard-write" },
          setting: "denied",
        }),
      ]);
      return process;
    } catch (error) {
      await browser.close();
      throw error;
    }
  }

  /** For every page, frame and worker. Any name can be made to mean this computer, so the port alone decides. */
  async #closePorts(ports: number[]): Promise<void> {
    const { connection } = this;
    connection.on<Protocol.Fetch.RequestPausedEvent>("Fetch.requestPaused", (paused, sessionId) => {
      if (sessionId !== undefined) return;
      const { requestId, request } = paused;
      const answer = ports.includes(Number(URL.parse(request.url)?.port))
        ? connection.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" })
        : connection.send("Fetch.continueRequest", { requestId });
      answer.catch(() => {});
    });
    await connection.send("Fetch.enable", { patterns: ports.map((port) => ({ urlPattern: `*:${port}/*` })) });
  }

  async #watchTargets(): Promise<void> {
    const { connection } = this;
    connection.on<Protocol.Target.AttachedToTargetEvent>("Target.attachedToTarget", (attached, parent) => {
      if (parent !== undefined || !attached.waitingForDebugger) return;
      const session = new DevToolsSession(connection, attached.sessionId);
      const { targetId, openerId } = attached.targetInfo;
      void (openerId ? this.#refuseWindow(targetId, session) : this.#offer(targetId, session));
    });
    const filter = [{ type: "page" }];
    await Promise.all([
      // Tells how a page's process has ended.
      connection.send("Target.setDiscoverTargets", { discover: true, filter }),
      connection.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter,
      }),
    ]);
  }

  /** Its first request is held for good. Closed before it has run, it would freeze its opener. */
  async #refuseWindow(targetId: string, session: DevToolsSession): Promise<void> {
    session.post("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
    const asked = new Promise((resolve) => session.on("Fetch.requestPaused", resolve));
    await Promise.race([session.send("Runtime.runIfWaitingForDebugger").catch(() => {}), asked]);
    this.connection.send("Target.closeTarget", { targetId }).catch(() => {});
  }

  async #offer(targetId: string, session: DevToolsSession): Promise<void> {
    this.#unclaimed.set(targetId, session);
    session.post("Runtime.runIfWaitingForDebugger");
    await Promise.allSettled(this.#creations);
    if (!this.#unclaimed.delete(targetId)) return;
    this.connection.send("Target.detachFromTarget", { sessionId: session.id }).catch(() => {});
  }

  /** An empty page. In a window of its own: a tab behind another would draw nothing. */
  async createPage(isolated: boolean): Promise<PageTarget> {
    const creation = this.#createPage(isolated);
    this.#creations.add(creation);
    try {
      return await creation;
    } finally {
      this.#creations.delete(creation);
    }
  }

  async #createPage(isolated: boolean): Promise<PageTarget> {
    const { connection } = this;
    const context = isolated
      ? await connection.send<{ browserContextId: string }>("Target.createBrowserContext")
      : undefined;
    if (context) {
      // The events are switched on and off for all contexts at once.
      await connection.send("Browser.setDownloadBehavior", {
        behavior: "deny",
        eventsEnabled: true,
        ...context,
      });
    }
    const { targetId } = await connection.send<{ targetId: string }>("Target.createTarget", {
      url: "about:blank",
      newWindow: true,
      ...context,
    });
    const session = this.#unclaimed.get(targetId) ?? (await this.attach(targetId));
    this.#unclaimed.delete(targetId);
    const close = () => {
      const closing = context
        ? connection.send("Target.disposeBrowserContext", context)
        : connection.send("Target.closeTarget", { targetId });
      closing.catch(() => {});
      connection.endSession(session.id);
    };
    return { targetId, session, close };
  }

  async attach(targetId: string): Promise<DevToolsSession> {
    const { sessionId } = await this.connection.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    return new DevToolsSession(this.connection, sessionId);
  }

  close(): Promise<void> {
    return this.#browser.close();
  }
}

/** Only a switch names the browser for its workers too; and the name has to hold the browser's real version. */
async function launch(
  options: ViewProcessOptions,
  knownName: string | undefined,
): Promise<{ browser: BrowserProcess; port: number }> {
  const { program, profile } = options;
  const portFile = join(profile, "DevToolsActivePort");
  await rm(portFile, { force: true });
  const userAgent = knownName?.replace("HeadlessChrome/", "Chrome/");
  const browser = await BrowserProcess.launch({
    program,
    profile,
    headless: true,
    debugPort: 0,
    holdsLogins: true,
    disabledFeatures,
    arguments: [...viewArguments, ...(userAgent ? [`--user-agent=${userAgent}`] : [])],
  });
  const late = delay(START_LIMIT_MS, undefined, { ref: false }).then(() => {
    throw new Error("The browser does not answer; a policy may forbid to drive it");
  });
  let ownName: string;
  try {
    const version = browser.connection.send<{ userAgent: string }>("Browser.getVersion");
    ownName = (await Promise.race([version, late])).userAgent;
    if (userAgent) return { browser, port: await readPort(portFile) };
  } catch (error) {
    await browser.close();
    throw error;
  }
  await browser.close();
  return launch(options, ownName);
}

async function readPort(portFile: string): Promise<number> {
  for (const end = Date.now() + START_LIMIT_MS; Date.now() < end; await delay(20)) {
    const text = await readFile(portFile, "utf8").catch(() => "");
    if (text.includes("\n")) return Number.parseInt(text, 10);
  }
  throw new Error("The browser has opened no debugging port");
}
