import { setTimeout as delay } from "node:timers/promises";
import type { AnsweredDialog, View } from "../../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../../shared/browserPanel.ts";
import { isBlankUrl } from "../../navigationPolicy.ts";
import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { DownloadResult } from "../../sites/BrowserDownloadManager.ts";

const NO_TAB = "当前浏览器标签不可用";
const TAB_IS_GONE =
  "正在使用的标签已被关闭。请用 open 或 tab_new 打开网页，或用 tab_list 和 tab_switch 换到已有的标签。";
const OPENING_LIMIT_MS = 15_000;
/**
 * A link may open a new tab and then turn out to be a download. Its blank tab is closed within this time, so one that
 * stays longer is a real page.
 */
const BLANK_LIMIT_MS = 1000;
/**
 * How long an action waits for the site's answer. If the answer comes later and is a file or a dialog, the model hears
 * of it with the next action.
 */
const ANSWER_LIMIT_MS = 5000;
const POLL_MS = 50;

/**
 * By conversation: the tab of the last snapshot, and the highest element reference that the agent has been given, such
 * as 12 for `@e12`.
 */
const snapshots = new Map<string, { tabId: string; lastReference: number }>();

/**
 * The tab in which the agent works during one run. The user may look at another tab meanwhile: only the agent's own
 * actions take it elsewhere.
 */
export class AgentTab {
  readonly #panel: BrowserPanelController;
  readonly #conversationId: string;
  /**
   * Ids of the tabs in which the agent has been. The last one is in use; when that is closed, the agent returns to the
   * one before it.
   */
  readonly #visited: string[] = [];
  #heldTabId: string | undefined;
  #isAtWork = false;
  readonly #stopReserving: () => void;
  /** By page: the function that ends the agent's claim on the page's downloads. */
  readonly #claims = new Map<View, () => void>();
  #files: { view: View; file: Promise<DownloadResult> }[] = [];
  /** When the agent last read its page or acted there, by the clock of `performance`. */
  #knownAt = performance.now();
  /** Whether the agent has worked in a tab in this run. */
  hasBegun = false;

  constructor(panel: BrowserPanelController, conversationId: string) {
    this.#panel = panel;
    this.#conversationId = conversationId;
    this.#stopReserving = panel.reserveTabs((tabId) => this.#visited.includes(tabId));
  }

  /** Call it when the run ends. After that, the user is asked where to save what the pages download. */
  end(): void {
    this.#stopReserving();
    for (const giveUp of this.#claims.values()) giveUp();
  }

  /**
   * While the agent works, its tab is not unloaded, and the page's dialogs are answered automatically. The returned
   * function ends that.
   */
  beginWork(): () => void {
    this.#isAtWork = true;
    this.#hold();
    return () => {
      this.#isAtWork = false;
      this.#hold();
    };
  }

  /**
   * The agent's present tab; undefined when it was closed. Before the agent's first action this is the tab that the
   * user is looking at.
   */
  get state(): BrowserTabState | undefined {
    const { tabs, activeTabId } = this.#panel.getSessionSnapshot(this.#conversationId);
    const tabId = this.hasBegun ? this.#visited.at(-1) : activeTabId;
    return tabs.find(({ id }) => id === tabId);
  }

  /** A tab in which the agent may open pages: one of its own or a blank one, so that the user's pages stay. */
  get own(): BrowserTabState | undefined {
    const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
    return [this.state, ...tabs.toReversed()].find((tab) => tab && (tab.isAgents || isBlankUrl(tab.url)));
  }

  /**
   * The page for the next action. A run begins in the tab that the user is looking at. If its first action names an
   * element of an earlier snapshot, it begins in that snapshot's tab.
   */
  async page(namesElement = false): Promise<{ tabId: string; view: View }> {
    if (!this.hasBegun) {
      await this.#panel.getSessionActiveWebContents(this.#conversationId);
      const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
      const { tabId } = snapshots.get(this.#conversationId) ?? {};
      if (namesElement && tabId && tabs.some(({ id }) => id === tabId)) this.moveTo(tabId);
    }
    const tabId = this.state?.id;
    if (tabId === undefined) throw new Error(this.hasBegun ? TAB_IS_GONE : NO_TAB);
    // Drops dialogs that the page showed before this run, since the agent has nothing to do with them.
    if (!this.hasBegun) this.#panel.takeAnsweredDialogs(tabId, this.#conversationId);
    this.moveTo(tabId);
    await this.#panel.showAgentTab(tabId, this.#conversationId);
    return { tabId, view: await this.#panel.getTabWebContents(tabId, this.#conversationId) };
  }

  moveTo(tabId: string): void {
    this.#forget(tabId);
    this.#visited.push(tabId);
    this.hasBegun = true;
    this.#hold();
  }

  /** Call it before a tab is closed: the agent then returns to the tab that it used before. */
  leave(tabId: string): void {
    const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
    for (const id of [...this.#visited]) if (!tabs.some((tab) => tab.id === id)) this.#forget(id);
    this.#forget(tabId);
    this.#hold();
  }

  /** Runs an action that may lead to another page or open a new tab. If it opens one, the agent goes on there. */
  async following<Result>(view: View, work: () => Promise<Result>): Promise<Result> {
    const opener = this.state?.id;
    const opened = () => this.#panel.tabsOpenedFrom(opener, this.#conversationId);
    const before = new Set(opened());
    const refusedPopup = () => opener && this.#panel.takeRefusedPopup(opener, this.#conversationId);
    // Drops an earlier refusal of a popup: that one came from the user's click, not from this action.
    refusedPopup();
    this.claimFiles(view);
    const answerLimit = performance.now() + ANSWER_LIMIT_MS;
    const result = await work();
    await view.settle();
    const refused = refusedPopup();
    if (refused) throw refused;
    // Waits for the server, since only its answer tells whether the link leads to a page or to a file.
    while (view.isLeaving && !this.isSaving(view) && performance.now() < answerLimit) await delay(POLL_MS);
    const popup = opened().findLast((id) => !before.has(id));
    if (!popup) return result;
    const page = this.#panel.getTabWebContents(popup, this.#conversationId);
    // Fails when the new tab's address was a file, since such a tab closes by itself.
    await page.then((view) => this.claimFiles(view)).catch(() => {});
    if (await this.#hasPage(popup)) this.moveTo(popup);
    return result;
  }

  /**
   * What the page downloads goes to the agent, and the user is not asked where to save it. That ends when he clicks or
   * types in the page.
   */
  claimFiles(view: View): void {
    this.#claims.get(view)?.();
    const stops = [
      this.#panel.claimDownloads(view.id, (file) => {
        file.catch(() => {});
        this.#files.push({ view, file });
      }),
      view.used.on(() => giveUp()),
    ];
    const giveUp = () => {
      for (const stop of stops) stop();
      this.#claims.delete(view);
    };
    this.#claims.set(view, giveUp);
  }

  isSaving(view: View): boolean {
    return this.#files.some((each) => each.view === view);
  }

  /** Files that the agent's pages have downloaded since the last call. Fails when a download has failed. */
  async takeFiles(): Promise<DownloadResult[]> {
    const files = this.#files;
    this.#files = [];
    return Promise.all(files.map(({ file }) => file));
  }

  /** Dialogs of the agent's pages that were answered automatically since the last call. */
  takeAnsweredDialogs(): AnsweredDialog[] {
    return this.#visited.flatMap((tabId) => this.#panel.takeAnsweredDialogs(tabId, this.#conversationId));
  }

  /**
   * Whether the user has led the tab to another page that the agent has not read yet. A page that moved on without his
   * click or key does not count.
   */
  isUsersPage({ lastUse, lastArrival }: View): boolean {
    return lastUse > this.#knownAt && lastArrival > lastUse;
  }

  /**
   * Notes that the agent knows its page as it is now, because it has just read it or acted there. `isUsersPage` looks
   * for what the user has done since.
   */
  notePage(): void {
    this.#knownAt = performance.now();
  }

  get lastReference(): number {
    return snapshots.get(this.#conversationId)?.lastReference ?? 0;
  }

  noteSnapshot(tabId: string, lastReference: number): void {
    snapshots.set(this.#conversationId, { tabId, lastReference });
    this.notePage();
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
