import type { Views } from "../../desktop/views/View.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { BrowserServices } from "./browserServices.ts";
import { panelOperations, rejectionOf, withoutNulls } from "./channels.ts";
import type { BrowserPanelController } from "./panel/BrowserPanelController.ts";

interface BrowserContext {
  dataDirectory: string;
  window: AppWindow | undefined;
  views: () => Promise<Views>;
}

export interface BrowserDomain extends HostDomain {
  /** The main window's; none when the host runs without a window. */
  getBrowserPanelController(): Promise<BrowserPanelController | undefined>;
}

/** The browser beside the chat, and what belongs to it. Its code is read when it is first asked for. */
export function createBrowser({ dataDirectory, window, views }: BrowserContext): BrowserDomain {
  if (!window) return { getBrowserPanelController: async () => undefined };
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
  handle("browser-panel:show-toolbar-menu", ({ menus }) => menus.showToolbarMenu.bind(menus));
  handle("browser-panel:show-add-tab-menu", ({ menus }) => menus.showAddTabMenu.bind(menus));
  handle("browser-chat-overlay:update", ({ overlay }) => overlay.update.bind(overlay));
  handle("standalone-browser-window:open", ({ standalone }) => standalone.open.bind(standalone));
  window.handle("browser-panel:search-web", () => {
    throw new Error("网页搜索尚不可用");
  });
  window.refuseOthersWith(rejectionOf);

  return {
    getBrowserPanelController: async () => (await services()).panel,
    stop: async () => (await started)?.dispose(),
  };
}
