import { panelNotice } from "../../../shared/browserTabTexts.ts";
import { livePage, type ManagedTab, updateTab } from "./BrowserTabRegistry.ts";
import type { PanelScreen } from "./PanelScreen.ts";
import type { Workbenches } from "./Workbenches.ts";
import { browserWorkbenchId } from "./workbenchIds.ts";

const MAX_LIVE_TABS = 8;
const MAINTENANCE_INTERVAL_MS = 60_000;
const IDLE_DISCARD_MS = 10 * 60_000;
const TOMBSTONE_TTL_MS = 7 * 24 * 3_600_000;
const MAX_TOMBSTONES = 200;

/**
 * Each loaded page costs a process, so pages that nobody uses are unloaded. Their tabs stay, and load again when they
 * are selected; only very old ones are removed.
 */
export class LiveTabLimit {
  readonly #workbenches: Workbenches;
  readonly #screen: PanelScreen;
  readonly #agentHolds = new Map<string, number>();
  #timer: NodeJS.Timeout | undefined;

  constructor(workbenches: Workbenches, screen: PanelScreen) {
    this.#workbenches = workbenches;
    this.#screen = screen;
  }

  /**
   * Keeps the tab's page loaded until `releaseTab` has been called as often. Meanwhile the page's dialogs are answered
   * automatically, since the agent would otherwise have to wait for the user.
   */
  acquireTab(tabId: string): void {
    this.#agentHolds.set(tabId, (this.#agentHolds.get(tabId) ?? 0) + 1);
    this.#tellPage(tabId);
  }

  releaseTab(tabId: string): void {
    const left = (this.#agentHolds.get(tabId) ?? 0) - 1;
    if (left > 0) this.#agentHolds.set(tabId, left);
    else this.#agentHolds.delete(tabId);
    this.#tellPage(tabId);
  }

  isHeld({ state }: ManagedTab): boolean {
    return this.#agentHolds.has(state.id);
  }

  #tellPage(tabId: string): void {
    const tab = this.#workbenches.allTabs().find(({ state }) => state.id === tabId);
    if (tab?.view) tab.view.unattended = this.isHeld(tab);
  }

  /**
   * Unloads pages until one more fits, or fails. Pages in which the user has typed something are never unloaded, and do
   * not count.
   */
  enforceLiveTabLimit(): void {
    // The timer starts with the first page, since before that there is nothing to unload.
    this.#timer ??= setInterval(() => this.#performMaintenance(), MAINTENANCE_INTERVAL_MS).unref();
    const counted = (tabs: ManagedTab[]) => tabs.filter((tab) => !livePage(tab)?.hasUserEntries);
    while (counted(this.#liveTabs()).length >= MAX_LIVE_TABS) {
      const [oldest] = counted(this.#unusedTabs()).sort(
        (a, b) =>
          Number(hasEntries(a)) - Number(hasEntries(b)) || a.state.lastAccessTime - b.state.lastAccessTime,
      );
      if (!oldest) throw new Error(panelNotice("liveTabLimit", MAX_LIVE_TABS));
      discardTab(oldest);
    }
  }

  dispose(): void {
    clearInterval(this.#timer);
  }

  #liveTabs(): ManagedTab[] {
    return this.#workbenches.allTabs().filter(livePage);
  }

  #unusedTabs(): ManagedTab[] {
    // A tab counts as in use while its page is changing to another document (`isLeaving`). `isLoading` stays true for
    // minutes if the page's pictures or scripts can't be reached.
    const isInUse = (tab: ManagedTab) =>
      livePage(tab)?.isLeaving || this.isHeld(tab) || this.#screen.shows(tab);
    return this.#liveTabs().filter((tab) => !isInUse(tab));
  }

  #idleTabs(): ManagedTab[] {
    const lastIdle = Date.now() - IDLE_DISCARD_MS;
    return this.#unusedTabs().filter(({ state }) => state.lastAccessTime <= lastIdle);
  }

  /** Unloads idle pages above the limit, except for those that hold text which the user has typed and not sent. */
  async #unloadSurplus(): Promise<void> {
    for (const tab of this.#idleTabs()) {
      if (this.#liveTabs().length <= MAX_LIVE_TABS) return;
      const isWriting = await livePage(tab)?.holdsUserEntries();
      // Check again whether the tab is idle: the user may have come back to it while `holdsUserEntries` was asking the
      // page.
      if (!isWriting && this.#idleTabs().includes(tab)) discardTab(tab);
    }
  }

  /**
   * Unloads idle tabs, and removes tabs that have been unloaded for very long. The panel learns of this only with its
   * next snapshot.
   */
  #performMaintenance(): void {
    for (const tab of this.#idleTabs()) if (!hasEntries(tab)) discardTab(tab);
    void this.#unloadSurplus();

    const now = Date.now();
    const age = ({ state }: ManagedTab) => now - (state.discardedAt ?? now);
    const expired = this.#workbenches
      .allTabs()
      .filter(({ view, state }) => !view && state.discardedAt !== undefined)
      .sort((a, b) => age(b) - age(a))
      .filter((tab, place, all) => age(tab) >= TOMBSTONE_TTL_MS || place < all.length - MAX_TOMBSTONES);
    for (const { state } of expired) {
      this.#workbenches.get(state.conversationId)?.remove(browserWorkbenchId(state.id), (order) => order[0]);
    }
    // Only removed tabs change the saved state: an unloaded tab is saved just like a loaded one.
    if (expired.length > 0) this.#workbenches.schedulePersist();
  }
}

/**
 * Whether the user or the agent has typed something into the page. It would be lost, so an idle page with entries is
 * unloaded only to make room.
 */
function hasEntries(tab: ManagedTab): boolean {
  return livePage(tab)?.hasEntries ?? false;
}

function discardTab(tab: ManagedTab): void {
  tab.view?.close();
  tab.view = undefined;
  // The unloaded page takes its history of visited addresses with it.
  const history = { canGoBack: false, canGoForward: false };
  updateTab(tab, { discarded: true, discardedAt: Date.now(), isLoading: false, ...history });
}
