// A conversation's workbench: the tabs beside its chat. The host owns it, the pages see snapshots.
import type { Rectangle } from "./Rectangle.ts";
import type { SearchExecution, WebSearchRequest } from "./webSearch.ts";

export const DEFAULT_NEW_TAB_URL = "about:blank";
export const DEFAULT_PANEL_WIDTH = 680;
export const MIN_PANEL_WIDTH = 360;
export const MAX_PANEL_WIDTH = 1600;
export const MIN_PROJECT_TREE_WIDTH = 200;
export const MAX_PROJECT_TREE_WIDTH = 480;

export interface BrowserTabState {
  id: string;
  conversationId: string;
  title: string;
  url: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** The tab has no live page: it was restored at the start and not shown since, or its page was unloaded. */
  discarded: boolean;
  /**
   * When the tab's page was unloaded. A restored tab that was never shown has no time here, and is never removed
   * automatically.
   */
  discardedAt?: number;
  lastAccessTime: number;
  faviconUrl?: string;
  /** Set when the page has failed to load or its process has ended, until the next load starts. */
  loadError?: { code: number; description: string; url: string };
  /** The agent has opened this tab, and may load other pages in it. */
  isAgents?: boolean;
  /** What the outside automation program calls this tab. */
  agentTabId?: string;
}

export interface ProjectExplorerState {
  selectedFilePath?: string;
  expandedDirectoryPaths: readonly string[];
  filterQuery: string;
  treeWidth: number;
}

interface RailTab {
  /**
   * In a snapshot, this begins with the tab's kind ("browser:", "file:" or "aux:"), so that it is unique among all
   * tabs.
   */
  id: string;
  conversationId: string;
  title: string;
}

export interface BrowserWorkbenchTab extends RailTab {
  type: "browser";
  browserTabId: string;
}

export interface FileWorkbenchTab extends RailTab {
  type: "file";
  /** For a file explorer, its root folder. */
  filePath: string;
  dirty: boolean;
  isExplorer?: boolean;
  explorerState?: ProjectExplorerState;
}

/** A side chat: a small conversation of its own beside the main one. */
export interface AuxWorkbenchTab extends RailTab {
  type: "aux";
  auxConversationId: string;
}

export type WorkbenchTab = BrowserWorkbenchTab | FileWorkbenchTab | AuxWorkbenchTab;

export interface BrowserAgentStatus {
  busy: boolean;
  toolName?: string;
}

export interface BrowserPanelSnapshot {
  /** False when the page runs without the host, and so without a browser panel. */
  available: boolean;
  initialized: boolean;
  visible: boolean;
  conversationId: string | null;
  /** Counts the changes of all conversations together: a page drops a snapshot that is older than the one it has. */
  revision: number;
  width: number;
  /** The web tabs, in the order of their creation. */
  tabs: BrowserTabState[];
  activeTabId: string | null;
  /** In the order in which the tabs are shown. */
  workbenchTabs: WorkbenchTab[];
  activeWorkbenchTabId: string | null;
  agentStatus: BrowserAgentStatus;
  error?: string;
}

type Answer = Promise<BrowserPanelSnapshot>;

/** What a page can ask of its browser panel. Without a `conversationId`, the host's active conversation is meant. */
export interface BrowserPanelRequests {
  getState(): Answer;
  /** Restores this conversation's workbench if necessary, but does not make it the active one. */
  getSessionState(conversationId: string): Answer;
  switchSession(conversationId: string): Answer;
  /** Returns the snapshot of the conversation that is active afterwards. */
  closeSession(conversationId: string): Answer;
  migrateSession(fromConversationId: string, toConversationId: string): Answer;
  setConversation(conversationId: string): Answer;
  /** With `focus: false` the keyboard stays where the user is typing. */
  show(conversationId?: string, options?: { focus?: boolean }): Answer;
  hide(conversationId?: string): Answer;
  /**
   * While `active` is true, the browser panel's web page is hidden, since it would cover the dialog or menu that is
   * open.
   */
  setOverlayActive(active: boolean): Promise<unknown>;
  /** Tells the host where in the window the web page is to be drawn. */
  setBounds(bounds: Rectangle): Promise<unknown>;
  setWidth(width: number, conversationId?: string): Promise<unknown>;
  createTab(url?: string, conversationId?: string, foreground?: boolean): Answer;
  activateTab(tabId: string, conversationId?: string): Answer;
  closeTab(tabId: string, conversationId?: string): Answer;
  /**
   * `url` may be whatever the user typed into the address bar. Resolves when the page has loaded, and fails if it can't
   * be loaded.
   */
  navigate(tabId: string, url: string, conversationId?: string): Answer;
  back(tabId: string, conversationId?: string): Promise<unknown>;
  forward(tabId: string, conversationId?: string): Promise<unknown>;
  reload(tabId: string, conversationId?: string): Promise<unknown>;
  stop(tabId: string, conversationId?: string): Promise<unknown>;
  showToolbarMenu(x: number, y: number, tabId?: string, conversationId?: string): Promise<unknown>;
  /** Without a `rootPath` the menu offers no files. */
  showAddTabMenu(x: number, y: number, rootPath: string | null, conversationId?: string): Promise<unknown>;
  openFileExplorer(rootPath: string, conversationId?: string): Answer;
  openLocalFile(defaultPath?: string, conversationId?: string): Answer;
  openFile(filePath: string, conversationId?: string): Answer;
  openAuxChat(auxConversationId: string, title: string, conversationId?: string): Answer;
  updateProjectExplorer(tabId: string, state: Partial<ProjectExplorerState>, conversationId?: string): Answer;
  activateWorkbenchTab(tabId: string, conversationId?: string): Answer;
  closeWorkbenchTab(tabId: string, conversationId?: string): Answer;
  setFileDirty(tabId: string, dirty: boolean, conversationId?: string): Answer;
  /** Shows the search in a tab of the conversation. */
  searchWeb(request: WebSearchRequest, conversationId?: string): Promise<SearchExecution>;
}

export interface BrowserPanelBridge extends BrowserPanelRequests {
  /**
   * Whether quitting the program now would lose what the user has typed into a web page, or a download. In the main
   * window only.
   */
  holdsUnfinishedWork?(): Promise<boolean>;
  onStateChanged(listener: (snapshot: BrowserPanelSnapshot) => void): () => void;
  /** The user chose a side chat in the add-tab menu. In the main window only. */
  onNewAuxChatRequest?(listener: (conversationId: string) => void): () => void;
  onFailure?(listener: (failure: BrowserPanelFailure) => void): () => void;
}

/**
 * Tells the user of a failure that no call of the page could report: of a menu's action, a refused popup, or a
 * download, which is named.
 */
export type BrowserPanelFailure = { message: string } | { download: string };
