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
/** A link to another window that turns out to be a file leaves a blank tab, which the panel closes soon. */
const BLANK_LIMIT_MS = 1000;
/** How long an action waits for the server. A file or question that comes later is told with the next action. */
const ANSWER_LIMIT_MS = 5000;
const POLL_MS = 50;

/** The tab of each conversation's last snapshot, and the last reference that was given in the conversation. */
const snapshots = new Map<string, { tabId: string; lastReference: number }>();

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
  readonly #stopReserving: () => void;
  /** Functions that end the claim on a page's downloads. */
  readonly #claims = new Map<View, () => void>();
  #files: { view: View; file: Promise<DownloadResult> }[] = [];
  /** When the agent last knew its page, on the clock of `performance`. */
  #knownAt = performance.now();
  /** Whether the agent has worked in a tab in this run. */
  hasBegun = false;

  constructor(panel: BrowserPanelController, conversationId: string) {
    this.#panel = panel;
    this.#conversationId = conversationId;
    this.#stopReserving = panel.reserveTabs((tabId) => this.#visited.includes(tabId));
  }

  /** Call it when the run ends. For files that the pages save later, the user is asked where they go. */
  end(): void {
    this.#stopReserving();
    for (const giveUp of this.#claims.values()) giveUp();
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

  /** The tab in use; nothing when it was closed. A run begins in the tab that the user is at. */
  get state(): BrowserTabState | undefined {
    const { tabs, activeTabId } = this.#panel.getSessionSnapshot(this.#conversationId);
    const tabId = this.hasBegun ? this.#visited.at(-1) : activeTabId;
    return tabs.find(({ id }) => id === tabId);
  }

  /** Where it opens pages, so that the user's own stay as they are. */
  get own(): BrowserTabState | undefined {
    const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
    return [this.state, ...tabs.toReversed()].find((tab) => tab && (tab.isAgents || isBlankUrl(tab.url)));
  }

  /** A run begins in the tab that the user is at, or in that of the element which it names. */
  async page(namesElement = false): Promise<{ tabId: string; view: View }> {
    if (!this.hasBegun) {
      await this.#panel.getSessionActiveWebContents(this.#conversationId);
      const { tabs } = this.#panel.getSessionSnapshot(this.#conversationId);
      const { tabId } = snapshots.get(this.#conversationId) ?? {};
      if (namesElement && tabId && tabs.some(({ id }) => id === tabId)) this.moveTo(tabId);
    }
    const tabId = this.state?.id;
    if (tabId === undefined) throw new Error(this.hasBegun ? TAB_IS_GONE : NO_TAB);
    // Questions that the page asked before this run are none of its business.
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

  /** Call it before the tab is closed: the agent returns to the tab that it used before. */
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
    const refusedPopup = () => opener && this.#panel.takeRefusedPopup(opener, this.#conversationId);
    // Forgets a popup that was refused when the user clicked.
    refusedPopup();
    this.claimFiles(view);
    const answerLimit = performance.now() + ANSWER_LIMIT_MS;
    const result = await work();
    await view.settle();
    const refused = refusedPopup();
    if (refused) throw refused;
    // Only the server's answer tells whether it leads to a page or to a file.
    while (view.isLeaving && !this.isSaving(view) && performance.now() < answerLimit) await delay(POLL_MS);
    const popup = opened().findLast((id) => !before.has(id));
    if (!popup) return result;
    const page = this.#panel.getTabWebContents(popup, this.#conversationId);
    // The tab of a popup closes by itself when its address is a file.
    await page.then((view) => this.claimFiles(view)).catch(() => {});
    if (await this.#hasPage(popup)) this.moveTo(popup);
    return result;
  }

  /** Files that the page saves go to the agent without a question, until the user clicks or types there. */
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

  /** Files that its pages have saved since the last call. Fails when one of them did not arrive. */
  async takeFiles(): Promise<DownloadResult[]> {
    const files = this.#files;
    this.#files = [];
    return Promise.all(files.map(({ file }) => file));
  }

  /** Questions of its pages that were answered automatically since the last call. */
  takeAnsweredDialogs(): AnsweredDialog[] {
    return this.#visited.flatMap((tabId) => this.#panel.takeAnsweredDialogs(tabId, this.#conversationId));
  }

  /** Whether the user has gone there, and the agent has not looked at it yet. A page that moves on by itself is its own. */
  isUsersPage({ lastUse, lastArrival }: View): boolean {
    return lastUse > this.#knownAt && lastArrival > lastUse;
  }

  /** Call it when the agent has learnt where it is, or has acted there. */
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
