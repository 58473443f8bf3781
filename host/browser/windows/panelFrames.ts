import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { ChildFrame } from "../../../desktop/window/ChildFrame.ts";
import { rejectionOf } from "../channels.ts";

/**
 * Pages of the program that are shown above a web page. Each has an origin of its own, so that it can't reach the main
 * page and its token.
 */
const frames = {
  menu: {
    origin: "https://menu.tavoagent.localhost",
    page: "browser-menu.html",
    bridge: "menu-bridge.js",
    title: "Tavo 菜单",
  },
  overlay: {
    origin: "https://overlay.tavoagent.localhost",
    page: "browser-chat-overlay.html",
    bridge: "overlay-bridge.js",
    title: "Tavo 对话浮层",
  },
};

/**
 * Content security policy of the pages that are shown above a web page. They only draw what they are sent, and can't
 * connect even to the API.
 */
const framePolicy = [
  "default-src 'none'",
  "img-src 'self' data: blob: https:",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/** Returns a function that opens a frame of this kind above the window's web page. */
export function frameMaker(window: AppWindow, kind: keyof typeof frames) {
  const { origin, page, bridge, title } = frames[kind];
  const pages = window.pages.withPolicy(framePolicy);
  return (query: Record<string, string> = {}): ChildFrame => {
    const path = `/browser/pages/${page}?${new URLSearchParams(query)}`;
    const frame = window.createFrame({ origin, path, title, pages, script: pages.script(bridge) });
    frame.refuseOthersWith(rejectionOf);
    return frame;
  };
}
