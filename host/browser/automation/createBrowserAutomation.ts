import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Views } from "../../../desktop/views/View.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import { once } from "../../../shared/once.ts";
import type { ToolBundleProvider } from "../../agent/tools/ToolBundle.ts";
import type { HostDomain } from "../../api/HostDomain.ts";
import type { LocalPort } from "../../api/LocalPort.ts";
import type { Build } from "../../build.ts";
import type { RuntimesDomain } from "../../runtimes/createRuntimes.ts";
import { firstScreenAtRest } from "../../window/firstScreenAtRest.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";
import type { AgentBrowserProgram } from "./outside/AgentBrowserProgram.ts";
import type { BrowserRelay } from "./outside/BrowserRelay.ts";

export interface BrowserAutomationContext {
  build: Build;
  dataDirectory: string;
  pagesFolder: string;
  window: AppWindow | undefined;
  views: () => Promise<Views>;
  /**
   * The API's port, through which `agent-browser` can drive the tabs' browser. Without it, a port is opened for that
   * alone.
   */
  port: LocalPort | undefined;
  getPreinstallEnv: RuntimesDomain["getPreinstallEnv"];
  getConversationOutputDir: (conversationId: string) => string;
  /** Folder for copies of files that the agent overwrites. */
  formerFiles: string;
}

const NO_TOOLS = { tools: [], connected: Promise.resolve(true), cleanup: async () => {} };

/**
 * Gives the agent its browser tool. The code is loaded with the first run, or once the window's first screen is
 * complete.
 */
export function createBrowserAutomation(
  context: BrowserAutomationContext,
  getBrowserPanelController: () => Promise<BrowserPanelController | undefined>,
): Required<Pick<HostDomain, "start" | "stop">> & { browserTools: ToolBundleProvider } {
  const { build, dataDirectory, pagesFolder, window, views } = context;
  const stopping = new AbortController();
  let program: AgentBrowserProgram | undefined;
  const findProgram = once(async () => {
    const { AgentBrowserProgram } = await import("./outside/AgentBrowserProgram.ts");
    program = new AgentBrowserProgram(build, dataDirectory);
    return program;
  });
  let relay: BrowserRelay | undefined;
  const load = once(async () => {
    const [{ TavoBrowserRuntime }, { createTavoBrowserTool }, { BrowserRelay }] = await Promise.all([
      import("./TavoBrowserRuntime.ts"),
      import("./createTavoBrowserTool.ts"),
      import("./outside/BrowserRelay.ts"),
    ]);
    relay = new BrowserRelay(views, context.port);
    const pageScript = once(() => readFile(join(pagesFolder, "pageAutomation.js"), "utf8"));
    const runtime = new TavoBrowserRuntime({
      program: await findProgram(),
      relay,
      getBrowserPanelController,
      pageScript,
    });
    return createTavoBrowserTool.bind(undefined, { ...context, runtime, relay });
  });

  return {
    /** Without the executable of `agent-browser`, the agent gets no browser tool, not even for the panel's tabs. */
    async browserTools(run) {
      return (await findProgram()).executable ? (await load())(run) : NO_TOOLS;
    },

    /** Starts the browser of the tabs early, so that the first run need not wait for it. */
    async start() {
      if (!window) return;
      try {
        await firstScreenAtRest(window, stopping.signal);
        if ((await findProgram()).executable) await Promise.all([load(), (await views()).start()]);
      } catch {
        // If the browser does not start early, nobody needs to know: either the program is ending, or the first run
        // will fail in the same way and say why.
      }
    },

    async stop() {
      stopping.abort();
      await program?.close();
      await relay?.close();
    },
  };
}
