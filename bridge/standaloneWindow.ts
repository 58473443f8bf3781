// The bridge of the standalone browser window. Its panel has the same functions as the main window's, so that both can
// use the same views, but there is only one workbench, and only browser tabs.
import type { BrowserPanelBridge } from "../shared/browserPanel.ts";
import type { StandaloneWindowBridge } from "../shared/browserWindows.ts";
import { desktop } from "./channel.ts";
import "./window.ts";

/** Passes on only the first `count` arguments. After them comes a conversation's id, which this window doesn't have. */
const request =
  (action: string, count = 0) =>
  (...args: unknown[]) =>
    desktop.invoke<never>(`standalone-browser-panel:${action}`, ...args.slice(0, count));
const getState = request("get-state");
const nothing = async () => {};

const panel: BrowserPanelBridge = {
  getState,
  getSessionState: getState,
  switchSession: getState,
  closeSession: getState,
  migrateSession: getState,
  setConversation: getState,
  openLocalFile: getState,
  openFile: getState,
  openFileExplorer: getState,
  openAuxChat: getState,
  updateProjectExplorer: getState,
  activateWorkbenchTab: getState,
  closeWorkbenchTab: getState,
  setFileDirty: getState,
  show: request("show"),
  hide: request("hide"),
  setBounds: request("set-bounds", 1),
  createTab: request("create-tab", 1),
  activateTab: request("activate-tab", 1),
  closeTab: request("close-tab", 1),
  navigate: request("navigate", 2),
  back: request("back", 1),
  forward: request("forward", 1),
  reload: request("reload", 1),
  stop: request("stop", 1),
  setOverlayActive: nothing,
  setWidth: nothing,
  showToolbarMenu: nothing,
  showAddTabMenu: nothing,
  searchWeb: () => Promise.reject(new Error("独立浏览器窗口不提供 Agent 搜索接口")),
  onStateChanged: (listener) => desktop.on("standalone-browser-panel:state-changed", listener),
  onFailure: (listener) => desktop.on("standalone-browser-panel:failed", listener),
};

const ownWindow: StandaloneWindowBridge = {
  hide: () => desktop.invoke("standalone-browser-window:hide"),
  close: () => desktop.invoke("standalone-browser-window:close"),
  minimize: () => desktop.invoke("standalone-browser-window:minimize"),
  toggleMaximize: () => desktop.invoke("standalone-browser-window:toggle-maximize"),
  getState: () => desktop.invoke("standalone-browser-window:get-state"),
  onStateChanged: (listener) => desktop.on("standalone-browser-window:state-changed", listener),
};

Object.defineProperties(globalThis, {
  __TAVOAGENT_BROWSER__: { value: panel, enumerable: true },
  __TAVOAGENT_BROWSER_WINDOW__: { value: ownWindow, enumerable: true },
});
