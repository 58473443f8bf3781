// What lies above or beside the browser panel: its menus, the chat over a page, the browser's own window.

import type { ChatMessage } from "./conversation.ts";
import type { Rectangle } from "./Rectangle.ts";

/** How the main page looks. The pages on other origins cannot read its settings, so they are told. */
export interface PageAppearance {
  theme: "dark" | "light";
  locale: "zh-CN" | "en-US";
}

export type ToolbarMenuAction = "open-default-browser" | "devtools" | "zoom-in" | "zoom-out";
export type AddTabMenuAction = "new-browser" | "new-project" | "new-aux-chat";
export type MenuAction = ToolbarMenuAction | AddTabMenuAction | "dismiss";

export interface ToolbarMenuBridge {
  /** Answers the zoom of the menu's tab in percent. */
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
  /** The one that the overlay showed as the user wrote: the main page may have moved on. */
  conversationId: string | null;
}

export interface OverlayContentSize {
  /** 0: as wide as the host sees fit. */
  width: number;
  height: number;
}

/** The main page's side of the overlay. */
export interface BrowserChatOverlayHostBridge {
  update(update: Partial<BrowserChatOverlayState>): Promise<unknown>;
  onSubmission(listener: (submission: BrowserChatOverlaySubmission) => void): () => void;
}

/** The overlay page's side. */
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
  /** Ends every tab. */
  close(): Promise<unknown>;
  minimize(): Promise<unknown>;
  toggleMaximize(): Promise<BrowserWindowState>;
  getState(): Promise<BrowserWindowState>;
  onStateChanged(listener: (state: BrowserWindowState) => void): () => void;
}
