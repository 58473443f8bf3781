import { randomUUID } from "node:crypto";
import type { View, Views } from "../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";

/** Lends the engines of one search a page each. */
export interface SearchPageFactory {
  create(isDisplayed: boolean): Promise<SearchPage>;
  /** Called once, when no page is in use any more. */
  finish?(): void;
}

export interface SearchPage {
  view: View;
  dispose?(): void;
}

/** Where the user can watch a search. */
export interface SearchPresentation {
  controller: BrowserPanelController;
  conversationId: string;
}

/** Pages that nobody sees. They share the cookies of the panel's tabs. */
export class OffscreenBrowserSearchPageFactory implements SearchPageFactory {
  readonly #views: () => Promise<Views>;

  constructor(views: () => Promise<Views>) {
    this.#views = views;
  }

  async create(): Promise<SearchPage> {
    const views = await this.#views().catch((cause) => {
      throw new Error("Tavo 内置浏览器当前不可用", { cause });
    });
    const view = views.createView();
    return { view, dispose: () => view.close() };
  }
}

const busy = { busy: true, toolName: "web_search" };

/** Shows one engine in a tab of the conversation, which stays open for the user and for the next search. */
export class VisibleBrowserSearchPageFactory implements SearchPageFactory {
  readonly #presentation: SearchPresentation;
  /** The tab of each conversation that has searched. */
  readonly #searchTabs: Map<string, string>;
  readonly #background: SearchPageFactory;
  #heldTabId: string | undefined;

  constructor(
    presentation: SearchPresentation,
    searchTabs: Map<string, string>,
    background: SearchPageFactory,
  ) {
    this.#presentation = presentation;
    this.#searchTabs = searchTabs;
    this.#background = background;
  }

  async create(isDisplayed: boolean): Promise<SearchPage> {
    if (!isDisplayed) return this.#background.create(false);
    const { controller, conversationId } = this.#presentation;
    // Only a workbench has a status of its own.
    await controller.prepareSession(conversationId);
    controller.setAgentStatus(busy, conversationId);
    const behind = controller.isUserWriting(conversationId);
    const tabId = await this.#searchTab(behind);
    controller.acquireTab(tabId);
    this.#heldTabId = tabId;
    if (!behind) await controller.activateTab(tabId, conversationId, false, { focus: false });
    await controller.show(conversationId, { focus: false });
    return { view: await controller.getTabWebContents(tabId, conversationId) };
  }

  async #searchTab(behind: boolean): Promise<string> {
    const { controller, conversationId } = this.#presentation;
    const known = this.#searchTabs.get(conversationId);
    const { tabs } = controller.getSessionSnapshot(conversationId);
    const tab = tabs.find(({ id }) => id === known);
    // Since the last search the user may have gone on from its results, to a form that he is filling in.
    const isFree = async ({ id, discarded }: BrowserTabState) =>
      discarded || !(await controller.getTabWebContents(id, conversationId)).hasEntries;
    if (tab && (await isFree(tab))) return tab.id;
    const isForeground = controller.isForegroundSession(conversationId);
    const id = randomUUID();
    const options = { focus: false, id, behind };
    await controller.createTab("about:blank", conversationId, isForeground, true, options);
    this.#searchTabs.set(conversationId, id);
    return id;
  }

  finish(): void {
    const { controller, conversationId } = this.#presentation;
    if (this.#heldTabId) controller.releaseTab(this.#heldTabId);
    controller.setAgentStatus({ ...busy, busy: false }, conversationId);
  }
}
