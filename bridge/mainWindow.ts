// The global objects through which the main window's page reaches the host. Runs before the page's own scripts.
import type { MainWindowBridge, RuntimeConfiguration, WindowMaterial } from "../shared/bridge.ts";
import { browserPanel } from "./browserPanel.ts";
import { desktop } from "./channel.ts";
import "./notifications.ts";
import { storageCopyBridge } from "./storageCopy.ts";
import "./window.ts";

/** The host writes its value in front of this script. */
declare const windowMaterial: WindowMaterial;

const configuration = desktop.invoke<RuntimeConfiguration>("get:config");
// Whoever calls `load()` gets the failure. If the page never calls it, the rejection must not count as unhandled.
configuration.catch(() => {});

/** Where the browser draws the title bar itself, it takes the colour from the page's `theme-color`. */
const titleBarColors = { dark: "#15171c", light: "#f2f3f5" };

const objects: MainWindowBridge = {
  __TAVOAGENT_CONFIG_LOADER__: { load: () => configuration },
  __TAVOAGENT_WINDOW_MATERIAL__: windowMaterial,
  __TAVOAGENT_WINDOW_CHROME__: {
    hasTray: () => desktop.invoke("window:has-tray"),
    isFullScreen: () => desktop.invoke("window:is-full-screen"),
    getSystemTheme: () => desktop.invoke("window:get-system-theme"),
    setAppTheme: async (theme) => {
      const color = titleBarColors[theme];
      for (const meta of document.querySelectorAll('meta[name="theme-color"]'))
        meta.setAttribute("content", color);
    },
    onFullScreenChanged: (listener) => desktop.on("window:full-screen-changed", listener),
    onSystemThemeChanged: (listener) => desktop.on("window:system-theme-changed", listener),
  },
  __TAVOAGENT_PROJECT_REGISTRY__: {
    list: () => desktop.invoke("project-registry:list"),
    replace: (projects) => desktop.invoke("project-registry:replace", projects),
  },
  __TAVOAGENT_BACKEND__: {
    appExit: () => desktop.invoke("backend:app-exit"),
    windowHide: () => desktop.invoke("backend:window-hide"),
    renderPage: (url, timeoutMs) => desktop.invoke("web:render-page", url, timeoutMs),
    repairFirewall: () => desktop.invoke("backend:repair-firewall"),
    ...(navigator.platform.startsWith("Win") && {
      openFirewallSettings: () => desktop.invoke("backend:open-firewall-settings"),
    }),
  },
  __TAVOAGENT_BROWSER_MENU__: {
    act: (action) => desktop.invoke("browser-panel:toolbar-menu-action", action),
  },
  __TAVOAGENT_BROWSER__: browserPanel,
  __TAVOAGENT_BROWSER_CHAT_OVERLAY_HOST__: {
    update: (update) => desktop.invoke("browser-chat-overlay:update", update),
    onSubmission: (listener) => desktop.on("browser-chat-overlay:submission", listener),
  },
  __TAVOAGENT_BROWSER_WINDOW__: { open: (url) => desktop.invoke("standalone-browser-window:open", url) },
  __TAVOAGENT_STORAGE_COPY__: storageCopyBridge,
  __TAVOAGENT_FILES__: { getPathForFile: (file) => desktop.pathOf(file) },
};

for (const [name, value] of Object.entries(objects)) {
  Object.defineProperty(globalThis, name, { value, enumerable: true });
}
