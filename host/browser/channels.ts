// The channels on which the browser's pages (panel, menus, overlay, standalone window) call the host. Each page has
// handlers for its own channels alone.
import type { BrowserPanelController } from "./panel/BrowserPanelController.ts";

export const TOOLBAR_MENU_ACTION = "browser-panel:toolbar-menu-action";

/** Beginnings of channel names, each with the error for a page that may not call them. The first that fits counts. */
const rejections = [
  [TOOLBAR_MENU_ACTION, "Rejected browser toolbar menu action"],
  ["browser-panel:", "Rejected browser panel IPC from an unknown renderer"],
  ["browser-chat-overlay:update", "Rejected browser chat overlay update"],
  ["browser-chat-overlay:", "Rejected browser chat overlay request"],
  ["standalone-browser-window:open", "Rejected standalone browser request from an unknown renderer"],
  ["standalone-browser-window:", "Rejected standalone browser window request from an unknown renderer"],
  ["standalone-browser-panel:", "Rejected standalone browser IPC from an unknown renderer"],
] as const;

/** The error for a page that calls another page's channel. */
export function rejectionOf(channel: string): string | undefined {
  return rejections.find(([start]) => channel.startsWith(start))?.[1];
}

/** Channels that only call an operation of the main window's browser panel, by their name after "browser-panel:". */
export const panelOperations = {
  "get-session-state": "prepareSession",
  "switch-session": "switchSession",
  "close-session": "closeSession",
  "migrate-session": "migrateSession",
  "set-conversation": "switchSession",
  show: "show",
  hide: "hide",
  "set-overlay-active": "setOverlayActive",
  "set-bounds": "setBounds",
  "set-width": "setWidth",
  "create-tab": "createTab",
  "activate-tab": "activateTab",
  "close-tab": "closeTab",
  navigate: "navigate",
  back: "goBack",
  forward: "goForward",
  reload: "reload",
  stop: "stop",
  "open-file-explorer": "openFileExplorer",
  "open-local-file": "openLocalFile",
  "open-file": "openFile",
  "open-aux-chat": "openAuxChat",
  "update-project-explorer": "updateProjectExplorer",
  "activate-workbench-tab": "activateWorkbenchTab",
  "close-workbench-tab": "closeWorkbenchTab",
  "set-file-dirty": "setFileDirty",
  "get-state": "getSnapshot",
} satisfies Record<string, keyof BrowserPanelController>;

/** An argument that a page leaves out arrives as null. */
export function withoutNulls(args: unknown[]): never[] {
  return args.map((value) => value ?? undefined) as never[];
}
