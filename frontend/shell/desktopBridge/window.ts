import * as windowApi from "../../../shared/api/window.ts";
import { callRoute } from "../api/localApi.ts";
import { emit } from "./events.ts";

/** The main window, with the methods that desktop programs usually have for one. */
const currentWindow = {
  setTitle: (title: string) => callRoute(windowApi.setWindowTitle, { title }),
  // The window is a browser window, which cannot be made invisible. So `hide` minimises it, and `show` brings it to the
  // front.
  minimize: () => callRoute(windowApi.hideWindow, {}),
  hide: () => callRoute(windowApi.hideWindow, {}),
  show: () => callRoute(windowApi.showWindow, {}),
  focus: () => callRoute(windowApi.showWindow, {}),
  maximize: () => callRoute(windowApi.maximizeWindow, {}),
  setSize: (size: { width: number; height: number }) => callRoute(windowApi.setWindowBounds, size),
  setPosition: (position: { x: number; y: number }) => callRoute(windowApi.setWindowBounds, position),
  isMaximized: async () => (await callRoute(windowApi.windowInfo, {})).isMaximized,
  isFocused: async () => (await callRoute(windowApi.windowInfo, {})).isFocused,
  setBadgeCount: (count: number) => emit("window:set-badge-count", { count }),
  emit,
};

export function getCurrentWindow(): typeof currentWindow {
  return currentWindow;
}
