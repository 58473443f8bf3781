// The channels of the browser's pages. The desktop layer tells pages apart by their script context, and each page
// has handlers for its own channels alone.
import type { BrowserPanelController } from "./panel/BrowserPanelController.ts";

export const TOOLBAR_MENU_ACTION = "browser-panel:toolbar-menu-action";

/** The first that fits holds. */
const rejections = [
  [TOOLBAR_MENU_ACTION, "Rejected browser toolbar menu action"],
  ["browser-panel:", "Rejected browser panel IPC from an unknown renderer"],
  ["browser-chat-overlay:update", "Rejected browser chat overlay update"],
  ["browser-chat-overlay:", "Rejected browser chat overlay request"],
  ["standalone-browser-window:open", "Rejected standalone browser request from an unknown renderer"],
  ["standalone-browser-window:", "Rejected standalone browser window request from an unknown renderer"],
  ["standalone-browser-panel:", "Rejected standalone browser IPC from an unknown renderer"],
] as const;

/** What a page is told that calls another page's channel. */
export function rejectionOf(channel: string): string | undefined {
  return rejections.find(([start]) => channel.startsWith(start))?.[1];
}

/** After "browser-panel:": the channels that only call an operation of the main window's controller. */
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
