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
  /** The tab has no live page: it is restored and was never loaded, or it was unloaded. */
  discarded: boolean;
  /** When it was unloaded. A tab that was never loaded has none, and is never removed. */
  discardedAt?: number;
  lastAccessTime: number;
  faviconUrl?: string;
  /** The page failed to load or its process ended. It lasts until the next load starts. */
  loadError?: { code: number; description: string; url: string };
  /** The agent has opened it, and may lead it elsewhere. */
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
  /** In a snapshot: the workbench id, which names a tab across the three kinds. */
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
  /** Of an explorer: its root folder. */
  filePath: string;
  dirty: boolean;
  isExplorer?: boolean;
  explorerState?: ProjectExplorerState;
}

/** A side chat. */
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
  /** False in a page without a host. */
  available: boolean;
  initialized: boolean;
  visible: boolean;
  conversationId: string | null;
  /** One counter for all conversations: a snapshot never replaces one with a higher revision. */
  revision: number;
  width: number;
  /** In the order of their creation. */
  tabs: BrowserTabState[];
  activeTabId: string | null;
  /** In the order of the rail. */
  workbenchTabs: WorkbenchTab[];
  activeWorkbenchTabId: string | null;
  agentStatus: BrowserAgentStatus;
  error?: string;
}

type Answer = Promise<BrowserPanelSnapshot>;

/** What a page can ask of its panel. A conversation that is left out means the host's active one. */
export interface BrowserPanelRequests {
  getState(): Answer;
  /** Restores the workbench without making it the active one. */
  getSessionState(conversationId: string): Answer;
  switchSession(conversationId: string): Answer;
  /** Answers the snapshot of the conversation that is active afterwards. */
  closeSession(conversationId: string): Answer;
  migrateSession(fromConversationId: string, toConversationId: string): Answer;
  setConversation(conversationId: string): Answer;
  /** Without `focus` the user goes on typing where he is. */
  show(conversationId?: string, options?: { focus?: boolean }): Answer;
  hide(conversationId?: string): Answer;
  /** While true no web page is on screen. */
  setOverlayActive(active: boolean): Promise<unknown>;
  /** Where the web page goes. */
  setBounds(bounds: Rectangle): Promise<unknown>;
  setWidth(width: number, conversationId?: string): Promise<unknown>;
  createTab(url?: string, conversationId?: string, foreground?: boolean): Answer;
  activateTab(tabId: string, conversationId?: string): Answer;
  closeTab(tabId: string, conversationId?: string): Answer;
  /** Takes what the user typed. Answers when the load has ended, and fails with its failure. */
  navigate(tabId: string, url: string, conversationId?: string): Answer;
  back(tabId: string, conversationId?: string): Promise<unknown>;
  forward(tabId: string, conversationId?: string): Promise<unknown>;
  reload(tabId: string, conversationId?: string): Promise<unknown>;
  stop(tabId: string, conversationId?: string): Promise<unknown>;
  showToolbarMenu(x: number, y: number, tabId?: string, conversationId?: string): Promise<unknown>;
  /** Without a folder it offers no files. */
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
  /** Whether the program's end would lose words in a page, or a download. In the main window only. */
  holdsUnfinishedWork?(): Promise<boolean>;
  onStateChanged(listener: (snapshot: BrowserPanelSnapshot) => void): () => void;
  /** The user chose a side chat in the add-tab menu. In the main window only. */
  onNewAuxChatRequest?(listener: (conversationId: string) => void): () => void;
  onFailure?(listener: (failure: BrowserPanelFailure) => void): () => void;
}

/** What the user wanted of a menu, or the file that he wanted to keep. No call of the page's has failed with it. */
export type BrowserPanelFailure = { message: string } | { download: string };
