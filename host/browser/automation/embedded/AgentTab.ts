import { setTimeout as delay } from "node:timers/promises";
import type { AnsweredDialog, View } from "../../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../../shared/browserPanel.ts";
import { isBlankUrl } from "../../navigationPolicy.ts";
import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";

const NO_TAB = "当前浏览器标签不可用";
const TAB_IS_GONE =
  "正在使用的标签已被关闭。请用 open 或 tab_new 打开网页，或用 tab_list 和 tab_switch 换到已有的标签。";
const OPENING_LIMIT_MS = 15_000;
/** A link to another window that turns out to be a file leaves a blank tab, which the panel closes soon. */
const BLANK_LIMIT_MS = 1000;
const POLL_MS = 50;

/** The tab of each conversation's last snapshot, which alone holds references that count. */
const snapshotTabs = new Map<string, string>();

/**
 * The tab that the agent works in, from one call of a run to the next. The user may turn to any other meanwhile; only
 * what the agent does itself leads elsewhere.
 */
export class AgentTab {
  readonly #panel: BrowserPanelController;
  readonly #conversationId: string;
  /** Where the agent has been. The last one is in use, and those before it are what it returns to. */
  readonly #visited: string[] = [];
  #heldTabId: string | undefined;
  #isAtWork = false;
  /** It has worked in a tab before. */
  hasBegun = false;

  constructor(panel: BrowserPanelController, conversationId: string) {
    this.#panel = panel;
    this.#conversationId = conversationId;
  }

  /** Until the function that it returns is called, the tab keeps its page, whose questions are answered at once. */
  beginWork(): () => void {
    this.#isAtWork = true;
    this.#hold();
    return () => {
      this.#isAtWork = false;
      this.#hold();
    };
  }

  /** None when it has been closed. At first it is the one that the user is at. */
  get state(): BrowserTabState | undefined {
    const { tabs, activeTabId } = this.#panel.getSessionSnapshot(this.#conversationId);
    const tabId = this.hasBegun ? this.#visited.at(-1) : activeTabId;
    return tabs.find(({ id }) => id === tabId);
  }

  async page(): Promise<{ tabId: string; view: View }> {
    if (!this.hasBegun) await this.#panel.getSessionActiveWebContents(this.#conversationId);
    const tabId = this.state?.id;
    if (tabId === undefined) throw new Error(this.hasBegun ? TAB_IS_GONE : NO_TAB);
    // Those from before are not the agent's.
    if (!this.hasBegun) this.#panel.takeAnsweredDialogs(tabId, this.#conversationId);
    this.moveTo(tabId);
    return { tabId, view: await this.#panel.getTabWebContents(tabId, this.#conversationId) };
  }

  moveTo(tabId: string): void {
    this.#forget(tabId);
    this.#visited.push(tabId);
    this.hasBegun = true;
    this.#hold();
  }

  /** Before that tab is closed: the agent is where it was before. */
  leave(tabId: string): void {
    const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
    for (const id of [...this.#visited]) if (!tabs.some((tab) => tab.id === id)) this.#forget(id);
    this.#forget(tabId);
    this.#hold();
  }

  /** Runs what can open a tab or lead to another page, and goes on in the tab that the page opens. */
  async following<Result>(view: View, work: () => Promise<Result>): Promise<Result> {
    const opener = this.state?.id;
    const opened = () => this.#panel.tabsOpenedFrom(opener, this.#conversationId);
    const before = new Set(opened());
    const result = await work();
    await view.settle();
    const popup = opened().findLast((id) => !before.has(id));
    if (popup && (await this.#hasPage(popup))) this.moveTo(popup);
    return result;
  }

  /** What its pages have asked since the last time while nobody was there. */
  takeAnsweredDialogs(): AnsweredDialog[] {
    return this.#visited.flatMap((tabId) => this.#panel.takeAnsweredDialogs(tabId, this.#conversationId));
  }

  noteSnapshot(): void {
    const tabId = this.state?.id;
    if (tabId !== undefined) snapshotTabs.set(this.#conversationId, tabId);
  }

  get hasLastSnapshot(): boolean {
    return snapshotTabs.get(this.#conversationId) === this.state?.id;
  }

  async #hasPage(tabId: string): Promise<boolean> {
    const start = performance.now();
    while (true) {
      const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
      const tab = tabs.find(({ id }) => id === tabId);
      if (!tab) return false;
      const limit = tab.isLoading ? OPENING_LIMIT_MS : isBlankUrl(tab.url) ? BLANK_LIMIT_MS : 0;
      if (performance.now() - start >= limit) return true;
      await delay(POLL_MS);
    }
  }

  #forget(tabId: string): void {
    const place = this.#visited.indexOf(tabId);
    if (place !== -1) this.#visited.splice(place, 1);
  }

  #hold(): void {
    const wanted = this.#isAtWork ? this.#visited.at(-1) : undefined;
    if (wanted === this.#heldTabId) return;
    if (wanted !== undefined) this.#panel.acquireTab(wanted);
    if (this.#heldTabId !== undefined) this.#panel.releaseTab(this.#heldTabId);
    this.#heldTabId = wanted;
  }
}
