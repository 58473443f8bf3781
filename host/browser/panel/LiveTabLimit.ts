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
 * Each live page costs a process. Those that nobody uses are unloaded, and their tabs stay as tombstones until
 * they are selected again or grow too old.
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
   * The tab keeps its page until it is released as often. A question of that page would hold up the agent until the
   * user answers it, so it gets no answer of his.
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

  /** Makes room for one more page, or fails. Pages in which the user has written stay, and are not counted. */
  enforceLiveTabLimit(): void {
    // Before the first page there is nothing to maintain.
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
    // `isLeaving`, not `isLoading`: a page whose parts are out of reach goes on loading for minutes.
    const isInUse = (tab: ManagedTab) =>
      livePage(tab)?.isLeaving || this.isHeld(tab) || this.#screen.shows(tab);
    return this.#liveTabs().filter((tab) => !isInUse(tab));
  }

  #idleTabs(): ManagedTab[] {
    const lastIdle = Date.now() - IDLE_DISCARD_MS;
    return this.#unusedTabs().filter(({ state }) => state.lastAccessTime <= lastIdle);
  }

  /** What the user has written in a page may have been sent since, and the page stayed. */
  async #unloadSurplus(): Promise<void> {
    for (const tab of this.#idleTabs()) {
      if (this.#liveTabs().length <= MAX_LIVE_TABS) return;
      const isWriting = await livePage(tab)?.holdsUserEntries();
      // The user may have come back to the tab meanwhile.
      if (!isWriting && this.#idleTabs().includes(tab)) discardTab(tab);
    }
  }

  /** Sends no snapshot: the panel learns of it with the next one. */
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
    // An unloaded tab is saved as it was before.
    if (expired.length > 0) this.#workbenches.schedulePersist();
  }
}

/** A form that is half filled in would be lost with its page, which therefore goes only to make room. */
function hasEntries(tab: ManagedTab): boolean {
  return livePage(tab)?.hasEntries ?? false;
}

function discardTab(tab: ManagedTab): void {
  tab.view?.close();
  tab.view = undefined;
  // The history is lost with the page.
  const history = { canGoBack: false, canGoForward: false };
  updateTab(tab, { discarded: true, discardedAt: Date.now(), isLoading: false, ...history });
}
