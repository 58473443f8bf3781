import type { BrowserChatOverlayBridge, ToolbarMenuBridge } from "../../../shared/browserWindows.ts";

declare global {
  interface Window {
    /** Exists only in the page of the chat overlay. */
    __TAVOAGENT_BROWSER_CHAT_OVERLAY__?: BrowserChatOverlayBridge;
    /** Exists only in the page of a menu. */
    __TAVOAGENT_TOOLBAR_MENU__?: ToolbarMenuBridge;
  }
}
