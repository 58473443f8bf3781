import type { BrowserChatOverlayBridge, ToolbarMenuBridge } from "../../../shared/browserWindows.ts";

declare global {
  interface Window {
    /** In the overlay's page alone. */
    __TAVOAGENT_BROWSER_CHAT_OVERLAY__?: BrowserChatOverlayBridge;
    /** In a menu's page alone. */
    __TAVOAGENT_TOOLBAR_MENU__?: ToolbarMenuBridge;
  }
}
