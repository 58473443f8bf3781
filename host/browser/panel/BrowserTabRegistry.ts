import type { AnsweredDialog, View } from "../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import { panelNotice } from "../../../shared/browserTabTexts.ts";

const MAX_BROWSER_TABS = 20;

export interface ManagedTab {
  state: BrowserTabState;
  /** The tab's page in the browser; undefined while the tab is unloaded. */
  view?: View;
  /** The address was typed without "https://". If the site has no encryption, http is tried as well. */
  isSchemeOpen?: boolean;
  /** Id of the tab whose page opened this one. */
  openerId?: string | undefined;
  /** Dialogs of the page that were answered automatically, kept until the agent has been told of them. */
  answeredDialogs?: AnsweredDialog[];
  /** Why the page could not open a new tab, kept until the agent has been told. */
  refusedPopup?: Error | undefined;
}

export class BrowserTabLimitError extends Error {
  readonly maxTabs: number;

  constructor(maxTabs: number) {
    super(panelNotice("tabLimit", maxTabs));
    this.maxTabs = maxTabs;
  }
}

export function isBrowserTabLimitError(error: unknown): error is BrowserTabLimitError {
  return error instanceof BrowserTabLimitError;
}

/** The tab's page, unless the tab is unloaded or its page was closed. */
export function livePage({ view }: ManagedTab): View | undefined {
  return view?.isClosed ? undefined : view;
}

/** The browser tabs of one workbench, in the order of their creation. */
export class BrowserTabRegistry {
  readonly #tabs = new Map<string, ManagedTab>();
  #activeTabId: string | null = null;

  /** Adds a tab and makes it the active one. */
  add(tab: ManagedTab): void {
    const { id } = tab.state;
    if (this.#tabs.has(id)) throw new Error(`Browser tab already exists: ${id}`);
    if (this.#tabs.size >= MAX_BROWSER_TABS) throw new BrowserTabLimitError(MAX_BROWSER_TABS);
    this.#tabs.set(id, tab);
    this.#activeTabId = id;
  }

  get(tabId: string): ManagedTab | undefined {
    return this.#tabs.get(tabId);
  }

  require(tabId: string): ManagedTab {
    const tab = this.#tabs.get(tabId);
    if (!tab) throw new Error(`Browser tab not found: ${tabId}`);
    return tab;
  }

  list(): ManagedTab[] {
    return [...this.#tabs.values()];
  }

  getActive(): ManagedTab | undefined {
    return this.#activeTabId === null ? undefined : this.#tabs.get(this.#activeTabId);
  }

  getActiveTabId(): string | null {
    return this.#activeTabId;
  }

  setActive(tabId: string): void {
    this.#activeTabId = this.require(tabId).state.id;
  }

  /** An agent id is the name that `agent-browser` has given to a page. It belongs to one tab at a time. */
  assignAgentTabId(tabId: string, agentTabId: string): void {
    const tab = this.require(tabId);
    const holder = this.findByAgentTabId(agentTabId);
    if (holder) updateTab(holder, { agentTabId: undefined });
    updateTab(tab, { agentTabId });
  }

  findByAgentTabId(agentTabId: string): ManagedTab | undefined {
    return this.list().find(({ state }) => state.agentTabId === agentTabId);
  }

  /** If the tab was active, the next one becomes active, else the one before it. The caller closes the removed page. */
  remove(tabId: string): ManagedTab | undefined {
    const tab = this.#tabs.get(tabId);
    if (this.#activeTabId === tabId) {
      const ids = [...this.#tabs.keys()];
      const place = ids.indexOf(tabId);
      this.#activeTabId = ids[place + 1] ?? ids[place - 1] ?? null;
    }
    this.#tabs.delete(tabId);
    return tab;
  }

  snapshot(): BrowserTabState[] {
    return this.list().map(({ state }) => ({ ...state }));
  }
}

export function updateTab(tab: ManagedTab, patch: Partial<Omit<BrowserTabState, "id">>): void {
  tab.state = { ...tab.state, ...patch };
}
