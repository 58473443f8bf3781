import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Views } from "../../../desktop/views/View.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import { once } from "../../../shared/once.ts";
import type { ToolBundleProvider } from "../../agent/tools/ToolBundle.ts";
import type { HostDomain } from "../../api/HostDomain.ts";
import type { Build } from "../../build.ts";
import { log } from "../../log.ts";
import type { RuntimesDomain } from "../../runtimes/createRuntimes.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";

export interface BrowserAutomationContext {
  build: Build;
  dataDirectory: string;
  pagesFolder: string;
  window: AppWindow | undefined;
  views: () => Promise<Views>;
  getPreinstallEnv: RuntimesDomain["getPreinstallEnv"];
  getConversationOutputDir: (conversationId: string) => string;
}

const ROOT_IS_MOUNTED = `new Promise((resolve) => {
  const look = () => (window.__tavoRootMounted ? resolve() : setTimeout(look, 100));
  look();
})`;

/** The agent's work in the browser. Its code is read with the first run, or once the window has nothing else to do. */
export function createBrowserAutomation(
  context: BrowserAutomationContext,
  getBrowserPanelController: () => Promise<BrowserPanelController | undefined>,
): Required<Pick<HostDomain, "start" | "stop">> & { browserTools: ToolBundleProvider } {
  const { build, dataDirectory, pagesFolder, window, views } = context;
  let isLoaded = false;
  const load = once(async () => {
    isLoaded = true;
    const [{ AgentBrowserProgram }, { TavoBrowserRuntime }, { createTavoBrowserTool }] = await Promise.all([
      import("./outside/AgentBrowserProgram.ts"),
      import("./TavoBrowserRuntime.ts"),
      import("./createTavoBrowserTool.ts"),
    ]);
    const program = new AgentBrowserProgram(build, dataDirectory);
    const pageScript = once(() => readFile(join(pagesFolder, "pageAutomation.js"), "utf8"));
    const runtime = new TavoBrowserRuntime({ program, views, getBrowserPanelController, pageScript });
    return { program, createTool: createTavoBrowserTool.bind(undefined, { ...context, runtime }) };
  });

  return {
    async browserTools(request, emit) {
      try {
        return await (await load()).createTool(request, emit);
      } catch (error) {
        log("Tavo Browser", "The run goes on without a browser:", error);
        return { tools: [], cleanup: async () => {} };
      }
    },

    /** The first run would have to wait for the browser of the tabs. */
    async start() {
      if (!window) return;
      await window.evaluate(ROOT_IS_MOUNTED).catch(() => {});
      const { program } = await load();
      if (program.executable) await (await views()).debuggingPort().catch(() => {});
    },

    async stop() {
      if (isLoaded) await (await load()).program.close();
    },
  };
}
