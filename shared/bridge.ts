import type { ProjectRegistryItem } from "./api/projects.ts";
import type { BrowserPanelBridge } from "./browserPanel.ts";
import type { BrowserChatOverlayHostBridge, MenuAction } from "./browserWindows.ts";
import type { ServiceTable } from "./services.ts";

/** The members of a page's `File` that are used here. Shared code cannot use the types of the DOM. */
interface LocalFile {
  readonly name: string;
  readonly size: number;
}

/** What the scripts that the desktop layer puts into a page use to talk to the host. */
export interface PageChannel {
  /** Calls a handler in the host and returns its answer. Fails if the handler fails. */
  invoke<Answer>(channel: string, ...args: unknown[]): Promise<Answer>;
  /** Like `invoke`, for messages that need no answer. */
  post(channel: string, ...args: unknown[]): void;
  /** Returns the function that removes exactly this listener. */
  on<Payload>(channel: string, listener: (payload: Payload) => void): () => void;
  /** The local path of a file that the user dropped or picked; the empty text for any other file. */
  pathOf(file: LocalFile): Promise<string>;
}

/** Appearance and state of a window as its own page sees them. */
export interface PageWindowState {
  focused: boolean;
  /** The window is minimised or can't be seen for another reason. */
  hidden: boolean;
  /** Screen pixels for each CSS pixel of the page. */
  scale: number;
  fullScreen: boolean;
  dark: boolean;
  reducedTransparency: boolean;
  forcedColors: boolean;
  width: number;
  height: number;
}

export type Theme = "dark" | "light";
export type WindowMaterial = "mica" | "tabbed" | "acrylic" | "vibrancy" | "solid";

export interface RuntimeConfiguration {
  apiToken: string;
  apiBase: string;
  businessEdition: "foreign_trade" | "domestic_trade";
  services: ServiceTable;
  defaultAdvisor?: string;
}

/** The host's copy of the page's local storage. It brings the settings back if the browser has lost its own. */
export interface StorageCopy {
  revision: number;
  values: Record<string, string>;
}

export interface StorageCopyBridge {
  /** Copies the page's local storage to the host, and resolves when the copy is complete. */
  renew(): Promise<void>;
  /**
   * Renews the copy in a moment. Call this after a change that only the user could repeat, such as a setting: a crash
   * could take it out of the browser's storage.
   */
  renewSoon(): void;
}

export interface FirewallRepairResult {
  /** The firewall's rules for this program exist now. */
  ok: boolean;
  platform: string;
  attempted: boolean;
  /** The user was asked for an administrator's rights. */
  elevated: boolean;
  /** What the user is told about the repair of the firewall's rules. */
  message: string;
  error?: string;
}

/** Objects that the main window's page finds as globals; a plain web page has none of them. */
export interface MainWindowBridge {
  __TAVOAGENT_CONFIG_LOADER__: { load(): Promise<RuntimeConfiguration> };
  __TAVOAGENT_WINDOW_MATERIAL__: WindowMaterial;
  __TAVOAGENT_WINDOW_CHROME__: {
    /** Whether the system shows the program's tray icon. Without one the page offers a way to quit. */
    hasTray(): Promise<boolean>;
    isFullScreen(): Promise<boolean>;
    getSystemTheme(): Promise<Theme>;
    setAppTheme(theme: Theme, followsSystemTheme: boolean): Promise<void>;
    onFullScreenChanged(listener: (fullScreen: boolean) => void): () => void;
    onSystemThemeChanged(listener: (theme: Theme) => void): () => void;
  };
  __TAVOAGENT_PROJECT_REGISTRY__: {
    list(): Promise<ProjectRegistryItem[]>;
    /** Stores the whole list, and returns the projects that the host has accepted. */
    replace(projects: ProjectRegistryItem[]): Promise<ProjectRegistryItem[]>;
  };
  __TAVOAGENT_BACKEND__: {
    appExit(): Promise<{ ok: true }>;
    windowHide(): Promise<{ ok: true }>;
    /** The HTML of a web page once its scripts have run. */
    renderPage(url: string, timeoutMs?: number): Promise<string>;
    repairFirewall?(): Promise<FirewallRepairResult>;
    /** Exists on Windows only. */
    openFirewallSettings?(): Promise<{ ok: true }>;
  };
  /** Of no use in the main window: the host accepts the actions of a menu only from the menu's own page. */
  __TAVOAGENT_BROWSER_MENU__: { act(action: MenuAction): Promise<number> };
  __TAVOAGENT_BROWSER__: BrowserPanelBridge;
  __TAVOAGENT_BROWSER_CHAT_OVERLAY_HOST__: BrowserChatOverlayHostBridge;
  /** Shows a web address in the standalone browser window. */
  __TAVOAGENT_BROWSER_WINDOW__: { open(url: string): Promise<unknown> };
  __TAVOAGENT_STORAGE_COPY__: StorageCopyBridge;
  __TAVOAGENT_FILES__: { getPathForFile(file: LocalFile): Promise<string> };
}
