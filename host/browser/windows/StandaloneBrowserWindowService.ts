import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { BrowserWindowState } from "../../../shared/browserWindows.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { log } from "../../log.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { rejectionOf, withoutNulls } from "../channels.ts";
import { canOpenFromAppShell, canonicalUrl } from "../navigationPolicy.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";

/** The id under which the window's only workbench is kept. */
const SESSION_ID = "standalone";

interface StandaloneBrowser {
  window: AppWindow;
  panel: BrowserPanelController;
  /** Resolves when the window is closed and its tabs are saved. */
  ended: Promise<void>;
  /** By tab id: the address that was asked for, and the one to which the site redirected it. */
  arrivals: Map<string, { asked: string; landed?: string }>;
}

/**
 * A browser window that belongs to no conversation. It shares its logins with the conversations' tabs, and the agent
 * never uses it.
 */
export class StandaloneBrowserWindowService {
  readonly #mainWindow: AppWindow;
  readonly #createPanel: (window: AppWindow) => BrowserPanelController;
  /** Requests are handled one after another: two at the same time for one address would each open a tab for it. */
  readonly #turns = new SerialQueue();
  #current: StandaloneBrowser | undefined;

  constructor(mainWindow: AppWindow, createPanel: (window: AppWindow) => BrowserPanelController) {
    this.#mainWindow = mainWindow;
    this.#createPanel = createPanel;
  }

  /** Shows the tab that has the address already, or opens a new one. Does not wait for the page to load. */
  async open(rawUrl: string): Promise<void> {
    if (!canOpenFromAppShell(rawUrl)) throw new Failure("browser.onlyWebAddresses");
    await this.#turns.run(async () => {
      const { window, panel, arrivals } = await this.#ensureWindow();
      const asked = canonicalUrl(rawUrl);
      const known = panel.getSnapshot().tabs.find(({ id, url }) => {
        const shown = canonicalUrl(url);
        const arrival = arrivals.get(id);
        return shown === asked || (arrival?.asked === asked && (arrival.landed ?? shown) === shown);
      });
      try {
        if (known) await panel.activateTab(known.id, SESSION_ID, false);
        else {
          const { activeTabId } = await panel.createTab(rawUrl, SESSION_ID, true, false);
          arrivals.set(activeTabId as string, { asked });
        }
      } finally {
        // Shows the window even if it has too many tabs for a new one: the user can close others there.
        await panel.show(SESSION_ID);
        await window.show();
      }
    });
  }

  async holdsUserEntries(): Promise<boolean> {
    return (await this.#current?.panel.holdsUserEntries()) ?? false;
  }

  /** Closes the window. Its tabs are saved, and come back when the window is next opened. */
  async dispose(): Promise<void> {
    const current = this.#current;
    await current?.window.close();
    await current?.ended;
  }

  async #ensureWindow(): Promise<StandaloneBrowser> {
    if (this.#current) return this.#current;
    const window = this.#mainWindow.createSibling({
      path: "/browser/pages/browser-window.html",
      script: () => this.#mainWindow.pages.script("standalone-bridge.js"),
      width: 1120,
      height: 760,
      minWidth: 720,
      minHeight: 520,
    });
    const panel = this.#createPanel(window);
    const arrivals: StandaloneBrowser["arrivals"] = new Map();
    panel.onSnapshot((snapshot) => {
      window.send("standalone-browser-panel:state-changed", snapshot);
      for (const { id, url, isLoading } of snapshot.tabs) {
        const arrival = arrivals.get(id);
        if (arrival && !isLoading) arrival.landed ??= canonicalUrl(url);
      }
    });
    panel.popupRefused.on(({ message }) => window.send("standalone-browser-panel:failed", { message }));
    connectPanel(window, panel);
    this.#connectWindow(window, panel);
    // Hidden at first: otherwise the tab that was selected last would load, although a new one is to take its place.
    await panel.hide(SESSION_ID);
    await panel.switchSession(SESSION_ID);
    const ended = window.open().then(async () => {
      await panel.dispose();
      this.#current = undefined;
    });
    const opened = { window, panel, ended, arrivals };
    this.#current = opened;
    await window.ready();
    return opened;
  }

  #connectWindow(window: AppWindow, panel: BrowserPanelController): void {
    const state = async (): Promise<BrowserWindowState> => ({
      isMaximized: await window.isMaximized(),
      isFullScreen: window.state?.fullScreen ?? false,
    });
    // Closing really ends this window: hiding could only minimise it to the task bar.
    const close = async () => {
      if (!(await panel.mayCloseTabs(SESSION_ID))) return;
      await this.#turns.run(async () => {
        if (this.#current?.window !== window) return;
        await panel.closeSession(SESSION_ID);
        await this.dispose();
      });
    };
    const handlers = {
      close,
      "get-state": state,
      minimize: () => window.hide(),
      hide: () => window.hide(),
      "toggle-maximize": async () => {
        const { isMaximized, isFullScreen } = await state();
        await (isMaximized || isFullScreen ? window.unmaximize() : window.maximize());
        return state();
      },
    };
    for (const [action, handler] of Object.entries(handlers)) {
      window.handle(`standalone-browser-window:${action}`, handler);
    }
    window.refuseOthersWith(rejectionOf);
    window.closeRequested.on(() => void close());
    window.lost.on((error) => log("browser-panel", "The standalone window did not open:", error));
    window.stateChanged.on(() => {
      state().then(
        (now) => window.send("standalone-browser-window:state-changed", now),
        () => {},
      );
    });
  }
}

function connectPanel(window: AppWindow, panel: BrowserPanelController): void {
  const handlers: Record<string, (...args: never[]) => unknown> = {
    "get-state": () => panel.getSnapshot(),
    show: () => panel.show(SESSION_ID),
    hide: () => panel.hide(SESSION_ID),
    "set-bounds": (bounds: Rectangle) => panel.setBounds(bounds),
    "create-tab": (url?: string) => panel.createTab(url, SESSION_ID),
    "activate-tab": (tabId: string) => panel.activateTab(tabId, SESSION_ID),
    "close-tab": (tabId: string) => panel.closeTab(tabId, SESSION_ID),
    navigate: (tabId: string, url: string) => panel.navigate(tabId, url, SESSION_ID),
    back: (tabId: string) => panel.goBack(tabId, SESSION_ID),
    forward: (tabId: string) => panel.goForward(tabId, SESSION_ID),
    reload: (tabId: string) => panel.reload(tabId, SESSION_ID),
    stop: (tabId: string) => panel.stop(tabId, SESSION_ID),
  };
  for (const [action, handler] of Object.entries(handlers)) {
    window.handle(`standalone-browser-panel:${action}`, (...args) => handler(...withoutNulls(args)));
  }
}
