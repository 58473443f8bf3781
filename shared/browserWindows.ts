// What lies above or beside the browser panel: its menus, the chat overlay on a web page, and the standalone browser
// window.

import type { ChatMessage } from "./conversation.ts";
import type { Rectangle } from "./Rectangle.ts";

/**
 * How the main page looks. The menu and the overlay have origins of their own and cannot read its settings, so the host
 * passes them on.
 */
export interface PageAppearance {
  theme: "dark" | "light";
  locale: "zh-CN" | "en-US";
}

export type ToolbarMenuAction = "open-default-browser" | "devtools" | "zoom-in" | "zoom-out";
export type AddTabMenuAction = "new-browser" | "new-project" | "new-aux-chat";
export type MenuAction = ToolbarMenuAction | AddTabMenuAction | "dismiss";

export interface ToolbarMenuBridge {
  /** Does what the user chose in the menu. Resolves to the zoom of the menu's tab, in percent. */
  invoke(action: MenuAction): Promise<number>;
}

export interface BrowserChatOverlayState {
  visible: boolean;
  /** The area at whose lower edge the overlay sits. */
  bounds: Rectangle | null;
  conversationId: string | null;
  latestMessageGroup: ChatMessage[] | null;
  workspacePath: string | null;
  isRunning: boolean;
  appearance: PageAppearance | null;
}

export const INITIAL_OVERLAY_STATE: BrowserChatOverlayState = {
  visible: false,
  bounds: null,
  conversationId: null,
  latestMessageGroup: null,
  workspacePath: null,
  isRunning: false,
  appearance: null,
};

export interface BrowserChatOverlaySubmission {
  text: string;
  /** The conversation that the overlay showed while the user wrote. The main page may show another one by now. */
  conversationId: string | null;
}

export interface OverlayContentSize {
  /** 0 leaves the width to the host. */
  width: number;
  height: number;
}

/**
 * With this the main page fills the chat overlay, which lies above a web page, and receives what the user writes in it.
 */
export interface BrowserChatOverlayHostBridge {
  update(update: Partial<BrowserChatOverlayState>): Promise<unknown>;
  onSubmission(listener: (submission: BrowserChatOverlaySubmission) => void): () => void;
}

/** What the chat overlay's own page can ask of the host. */
export interface BrowserChatOverlayBridge {
  getState(): Promise<BrowserChatOverlayState>;
  submit(submission: BrowserChatOverlaySubmission): Promise<unknown>;
  setContentSize(size: OverlayContentSize): Promise<unknown>;
  onStateChanged(listener: (state: BrowserChatOverlayState) => void): () => void;
}

export interface BrowserWindowState {
  isMaximized: boolean;
  isFullScreen: boolean;
}

/** What the standalone browser's own page can do with its window. */
export interface StandaloneWindowBridge {
  hide(): Promise<unknown>;
  /** Closes the window with all of its tabs. */
  close(): Promise<unknown>;
  minimize(): Promise<unknown>;
  toggleMaximize(): Promise<BrowserWindowState>;
  getState(): Promise<BrowserWindowState>;
  onStateChanged(listener: (state: BrowserWindowState) => void): () => void;
}
