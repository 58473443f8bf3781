import { randomUUID } from "node:crypto";
import type { View, Views } from "../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";

/** Gives each engine of one search a browser page. */
export interface SearchPageFactory {
  create(isDisplayed: boolean): Promise<SearchPage>;
  /** Called once, when the search needs no page any more. */
  finish?(): void;
}

export interface SearchPage {
  view: View;
  dispose?(): void;
}

/** The conversation in which the user can watch a search. */
export interface SearchPresentation {
  controller: BrowserPanelController;
  conversationId: string;
}

/** Makes pages in the background. They share the cookies of the panel's tabs. */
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
  /** Ids of all tabs that were opened for searches. */
  readonly #searchTabs: Set<string>;
  readonly #background: SearchPageFactory;
  #heldTabId: string | undefined;

  constructor(presentation: SearchPresentation, searchTabs: Set<string>, background: SearchPageFactory) {
    this.#presentation = presentation;
    this.#searchTabs = searchTabs;
    this.#background = background;
  }

  async create(isDisplayed: boolean): Promise<SearchPage> {
    if (!isDisplayed) return this.#background.create(false);
    const { controller, conversationId } = this.#presentation;
    // Make sure that the conversation has a workbench. Otherwise `setAgentStatus` would show the agent as busy in all
    // conversations without one.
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
    const { tabs } = controller.getSessionSnapshot(conversationId);
    // Whether an earlier search's tab can be used again. Since then, the user may have gone on from its results to a
    // form that he is filling in, or the agent may be working there.
    const isFree = async ({ id, discarded }: BrowserTabState) =>
      !controller.isReserved(id) &&
      (discarded || !(await controller.getTabWebContents(id, conversationId)).hasEntries);
    for (const tab of tabs.toReversed()) {
      if (this.#searchTabs.has(tab.id) && (await isFree(tab))) return tab.id;
    }
    const isForeground = controller.isForegroundSession(conversationId);
    const id = randomUUID();
    const options = { focus: false, id, behind };
    await controller.createTab("about:blank", conversationId, isForeground, true, options);
    this.#searchTabs.add(id);
    return id;
  }

  finish(): void {
    const { controller, conversationId } = this.#presentation;
    if (this.#heldTabId) controller.releaseTab(this.#heldTabId);
    controller.setAgentStatus({ ...busy, busy: false }, conversationId);
  }
}
