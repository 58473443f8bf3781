import type { Views } from "../../desktop/views/View.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { WebSearchRequest } from "../../shared/webSearch.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { ToolBundleProvider } from "../agent/tools/ToolBundle.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import {
  type BrowserAutomationContext,
  createBrowserAutomation,
} from "./automation/createBrowserAutomation.ts";
import type { BrowserServices } from "./browserServices.ts";
import { panelOperations, rejectionOf, withoutNulls } from "./channels.ts";
import type { BrowserPanelController } from "./panel/BrowserPanelController.ts";
import { createWebSearch, type WebSearchContext } from "./search/createWebSearch.ts";

interface BrowserContext extends WebSearchContext, BrowserAutomationContext {}

export interface BrowserDomain extends HostDomain {
  /** The browser panel of the main window; undefined when the host runs without a window. */
  getBrowserPanelController(): Promise<BrowserPanelController | undefined>;
  toolProviders: BackendToolProviderEntry[];
  browserTools: ToolBundleProvider;
}

/** The browser beside the chat, the web search and the agent's browser tool. Their code is loaded when first needed. */
export function createBrowser(context: BrowserContext): BrowserDomain {
  const { dataDirectory, window, views } = context;
  const panel = window && createPanel(window, dataDirectory, views);
  const getBrowserPanelController = async () => panel?.getBrowserPanelController();
  const { searchWeb, toolProvider } = createWebSearch(context, getBrowserPanelController);
  window?.handle("browser-panel:search-web", (request: WebSearchRequest, conversationId: string | null) =>
    searchWeb(request, conversationId ?? undefined),
  );

  const automation = createBrowserAutomation(context, getBrowserPanelController);
  return {
    getBrowserPanelController,
    toolProviders: [toolProvider],
    browserTools: automation.browserTools,
    start: automation.start,
    stop: () => Promise.all([automation.stop(), panel?.stop()]),
  };
}

function createPanel(window: AppWindow, dataDirectory: string, views: () => Promise<Views>) {
  let started: Promise<BrowserServices> | undefined;
  const services = () => {
    started ??= Promise.all([import("./browserServices.ts"), views()]).then(
      ([{ startBrowserServices }, ready]) => startBrowserServices(window, dataDirectory, ready),
    );
    return started;
  };
  const handle = (channel: string, handlerOf: (services: BrowserServices) => (...args: never[]) => unknown) =>
    window.handle(channel, async (...args) => handlerOf(await services())(...withoutNulls(args)));

  for (const [action, operation] of Object.entries(panelOperations)) {
    handle(`browser-panel:${action}`, ({ panel }) => panel[operation]);
  }
  // Before the program quits, the page asks whether that would lose work in a browser tab. If the browser panel was
  // never used, there is none, and the panel need not be loaded.
  window.handle(
    "browser-panel:holds-unfinished-work",
    async () => (await started)?.holdsUnfinishedWork() ?? false,
  );
  handle("browser-panel:show-toolbar-menu", ({ menus }) => menus.showToolbarMenu.bind(menus));
  handle("browser-panel:show-add-tab-menu", ({ menus }) => menus.showAddTabMenu.bind(menus));
  handle("browser-chat-overlay:update", ({ overlay }) => overlay.update.bind(overlay));
  handle("standalone-browser-window:open", ({ standalone }) => standalone.open.bind(standalone));
  window.refuseOthersWith(rejectionOf);

  return {
    getBrowserPanelController: async () => (await services()).panel,
    stop: async () => (await started)?.dispose(),
  };
}
