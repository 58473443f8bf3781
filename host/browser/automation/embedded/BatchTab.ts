import { setTimeout as delay } from "node:timers/promises";
import type { View } from "../../../../desktop/views/View.ts";
import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";

const NO_TAB = "当前浏览器标签不可用";
const OPENING_LIMIT_MS = 15_000;
const POLL_MS = 50;

/**
 * The tab that a batch works in. It stays the same whatever the user clicks meanwhile, and keeps its page; only an
 * action of the batch itself leads to another one.
 */
export class BatchTab {
  readonly #panel: BrowserPanelController;
  readonly #conversationId: string;
  /** The last one is in use. Behind it are those from which its pages were opened: some close again by themselves. */
  readonly #tabIds: string[] = [];

  constructor(panel: BrowserPanelController, conversationId: string) {
    this.#panel = panel;
    this.#conversationId = conversationId;
  }

  async open(): Promise<{ tabId: string; view: View }> {
    const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
    const exists = (tabId: string | undefined) => tabs.some(({ id }) => id === tabId);
    while (this.#tabIds.length > 1 && !exists(this.#tabIds.at(-1))) this.#leaveLast();
    let tabId = this.#tabIds.at(-1);
    if (tabId === undefined) {
      await this.#panel.getSessionActiveWebContents(this.#conversationId);
      tabId = this.#panel.getSessionSnapshot(this.#conversationId).activeTabId ?? undefined;
      if (tabId === undefined) throw new Error(NO_TAB);
      this.#enter(tabId);
    } else if (!exists(tabId)) throw new Error(NO_TAB);
    return { tabId, view: await this.#panel.getTabWebContents(tabId, this.#conversationId) };
  }

  /** The batch goes on there; without a tab, in whichever is the active one by then. */
  moveTo(tabId: string | null): void {
    while (this.#tabIds.length > 0) this.#leaveLast();
    if (tabId !== null) this.#enter(tabId);
  }

  /** Runs a click or a key press, and goes on in the tab that it opens, if it opens one. */
  async following<Result>(work: () => Promise<Result>): Promise<Result> {
    const tabsNow = () => this.#panel.getSessionSnapshot(this.#conversationId).tabs.map(({ id }) => id);
    const before = new Set(tabsNow());
    const result = await work();
    // The panel opens it a moment after it has heard of it.
    await delay(0);
    const opened = tabsNow().findLast((id) => !before.has(id));
    if (opened) {
      this.#enter(opened);
      await this.#whileLoading(opened);
    }
    return result;
  }

  stopLoading(): void {
    const tabId = this.#tabIds.at(-1);
    if (tabId) this.#panel.stop(tabId, this.#conversationId).catch(() => {});
  }

  async #whileLoading(tabId: string): Promise<void> {
    const isLoading = () =>
      this.#panel.getSessionSnapshot(this.#conversationId).tabs.find(({ id }) => id === tabId)?.isLoading;
    for (const end = Date.now() + OPENING_LIMIT_MS; isLoading() && Date.now() < end; ) await delay(POLL_MS);
  }

  #enter(tabId: string): void {
    this.#panel.acquireTab(tabId);
    this.#tabIds.push(tabId);
  }

  #leaveLast(): void {
    const tabId = this.#tabIds.pop();
    if (tabId !== undefined) this.#panel.releaseTab(tabId);
  }
}
