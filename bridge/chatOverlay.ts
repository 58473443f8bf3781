// The functions that the chat overlay, which floats over a web page, can call in the host.
import type { BrowserChatOverlayBridge } from "../shared/browserWindows.ts";
import { desktop } from "./channel.ts";

const overlay: BrowserChatOverlayBridge = {
  getState: () => desktop.invoke("browser-chat-overlay:get-state"),
  submit: (submission) => desktop.invoke("browser-chat-overlay:submit", submission),
  setContentSize: (size) => desktop.invoke("browser-chat-overlay:set-content-size", size),
  onStateChanged: (listener) => desktop.on("browser-chat-overlay:state-changed", listener),
};

Object.defineProperty(globalThis, "__TAVOAGENT_BROWSER_CHAT_OVERLAY__", { value: overlay, enumerable: true });
