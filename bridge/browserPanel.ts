// The functions with which the main window's page controls its browser panel, each passed on to the host.
import type { BrowserPanelBridge } from "../shared/browserPanel.ts";
import { desktop } from "./channel.ts";

/**
 * Builds a function that sends its arguments unchanged and in order. The result is typed `never`,
 * which fits whatever each member of the bridge promises, so the compiler can't notice a wrong
 * action name or a wrong answer from the host.
 */
const request =
  (action: string) =>
  (...args: unknown[]) =>
    desktop.invoke<never>(`browser-panel:${action}`, ...args);

export const browserPanel: BrowserPanelBridge = {
  getState: request("get-state"),
  getSessionState: request("get-session-state"),
  switchSession: request("switch-session"),
  closeSession: request("close-session"),
  migrateSession: request("migrate-session"),
  setConversation: request("set-conversation"),
  show: request("show"),
  hide: request("hide"),
  setOverlayActive: request("set-overlay-active"),
  setBounds: request("set-bounds"),
  setWidth: request("set-width"),
  createTab: request("create-tab"),
  activateTab: request("activate-tab"),
  closeTab: request("close-tab"),
  navigate: request("navigate"),
  back: request("back"),
  forward: request("forward"),
  reload: request("reload"),
  stop: request("stop"),
  showToolbarMenu: request("show-toolbar-menu"),
  showAddTabMenu: request("show-add-tab-menu"),
  openFileExplorer: request("open-file-explorer"),
  openLocalFile: request("open-local-file"),
  openFile: request("open-file"),
  openAuxChat: request("open-aux-chat"),
  // `in` tells a missing key from one set to undefined. `{}` goes out without the key, while `{
  // selectedFilePath: undefined }` goes out with null.
  updateProjectExplorer: (tabId, state, conversationId) => {
    // `selectedFilePath: undefined` clears the selection. JSON would drop the key, so it is sent as null.
    const selection = "selectedFilePath" in state && { selectedFilePath: state.selectedFilePath ?? null };
    // `selection` is spread last, so that its null replaces the undefined from `state`. If it is
    // false, spreading it adds nothing.
    return request("update-project-explorer")(tabId, { ...state, ...selection }, conversationId);
  },
  activateWorkbenchTab: request("activate-workbench-tab"),
  closeWorkbenchTab: request("close-workbench-tab"),
  setFileDirty: request("set-file-dirty"),
  searchWeb: request("search-web"),
  holdsUnfinishedWork: request("holds-unfinished-work"),
  // These three send nothing to the host. Each returns the function that removes the listener
  // again.
  onStateChanged: (listener) => desktop.on("browser-panel:state-changed", listener),
  onNewAuxChatRequest: (listener) => desktop.on("browser-panel:new-aux-chat", listener),
  onFailure: (listener) => desktop.on("browser-panel:failed", listener),
};
