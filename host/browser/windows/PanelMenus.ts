import { openTarget } from "../../../desktop/system/openTarget.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import { panelNotice } from "../../../shared/browserTabTexts.ts";
import type { MenuAction } from "../../../shared/browserWindows.ts";
import { Signal } from "../../../shared/Signal.ts";
import { canOpenFromAppShell } from "../navigationPolicy.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";
import { type PopupMenu, ToolbarMenuOverlay } from "./ToolbarMenuOverlay.ts";

/** Sizes of the menus. They have to match what the menus' page draws: rows, padding and border. */
const TOOLBAR_MENU = { width: 204, height: 117, align: "right" } as const;
const ADD_TAB_MENU = { width: 168, height: 110, align: "left" } as const;
const ADD_TAB_ROW_HEIGHT = 32;
const ZOOM_STEP = 0.1;

/** The panel's two menus, and what their entries do. */
export class PanelMenus {
  /** The user wants a side chat for this conversation. The main page makes it. */
  readonly newAuxChatRequested = new Signal<string>();
  /** A menu entry has failed. The main page tells the user, since the menu has no place for it. */
  readonly actionFailed = new Signal<Error>();
  readonly #panel: BrowserPanelController;
  readonly #popup: ToolbarMenuOverlay;

  constructor(window: AppWindow, panel: BrowserPanelController) {
    this.#panel = panel;
    this.#popup = new ToolbarMenuOverlay(window);
  }

  /** Opens the menu for the given tab, otherwise for the active one. Without any tab, no menu opens. */
  async showToolbarMenu(
    x: number,
    y: number,
    givenTabId?: string,
    givenConversationId?: string,
  ): Promise<void> {
    const { conversationId, activeTabId } = await this.#panel.prepareSession(givenConversationId);
    const tabId = givenTabId ?? activeTabId;
    if (!tabId || !conversationId) return;
    const zoom = percent(await this.#panel.getZoomFactor(tabId, conversationId));
    const act = (action: MenuAction) => this.#actOnTab(action, tabId, conversationId);
    await this.#show({ x, y }, { ...TOOLBAR_MENU, query: { kind: "toolbar", zoom: `${zoom}` }, act });
  }

  async showAddTabMenu(
    x: number,
    y: number,
    rootPath?: string | null,
    givenConversationId?: string,
  ): Promise<void> {
    const conversationId = (await this.#panel.prepareSession(givenConversationId)).conversationId as string;
    const act = async (action: MenuAction) => {
      this.#popup.close();
      if (action === "new-browser") await this.#panel.createTab(undefined, conversationId);
      if (action === "new-project" && rootPath)
        await this.#panel.openFileExplorer(rootPath, conversationId, false);
      if (action === "new-aux-chat") this.newAuxChatRequested.emit(conversationId);
      return 100;
    };
    const kind = rootPath ? "add-tab" : "add-tab-without-folder";
    const height = ADD_TAB_MENU.height - (rootPath ? 0 : ADD_TAB_ROW_HEIGHT);
    await this.#show({ x, y }, { ...ADD_TAB_MENU, height, query: { kind }, act });
  }

  #show(anchor: { x: number; y: number }, menu: PopupMenu): Promise<void> {
    const act = async (action: MenuAction) => {
      try {
        return await menu.act(action);
      } catch (error) {
        this.actionFailed.emit(error as Error);
        throw error;
      }
    };
    return this.#popup.show(anchor, { ...menu, act });
  }

  dispose(): void {
    this.#popup.dispose();
  }

  /**
   * Carries out a menu entry, and returns the zoom in percent. The menu stays open after a zoom step, since users
   * mostly take several.
   */
  async #actOnTab(action: MenuAction, tabId: string, conversationId: string): Promise<number> {
    const zoom = await this.#panel.getZoomFactor(tabId, conversationId);
    if (action === "zoom-in" || action === "zoom-out") {
      const next = percent(zoom + (action === "zoom-in" ? ZOOM_STEP : -ZOOM_STEP)) / 100;
      return percent(await this.#panel.setZoomFactor(next, tabId, conversationId));
    }
    if (action === "open-default-browser") {
      const { url = "" } =
        this.#panel.getSessionSnapshot(conversationId).tabs.find(({ id }) => id === tabId) ?? {};
      if (!canOpenFromAppShell(url)) throw new Error(panelNotice("defaultBrowser"));
      this.#popup.close();
      await openTarget(url);
    } else if (action === "devtools") {
      this.#popup.close();
      await this.#panel.openDevTools(tabId, conversationId);
    }
    return percent(zoom);
  }
}

function percent(factor: number): number {
  return Math.round(factor * 100);
}
