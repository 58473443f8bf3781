import type { AnsweredDialog, View } from "../../../desktop/views/View.ts";
import { type BrowserAgentStatus, DEFAULT_NEW_TAB_URL } from "../../../shared/browserPanel.ts";
import { PAGE_ORIGIN } from "../../../shared/pages.ts";
import { type BrowserTabRegistry, livePage, type ManagedTab } from "./BrowserTabRegistry.ts";
import type { PanelParts } from "./PanelParts.ts";
import type { TabOperations } from "./tabOperations.ts";

/** A tab as the outside program `agent-browser` reports it. */
export interface AgentTab {
  tabId: string;
  title?: string;
  url?: string;
  active: boolean;
}

const withoutFocus = { focus: false };

/** Operations for the agent's tools in a conversation's own tabs, where the user can watch and take over. */
export function agentOperations({ workbenches, pages, limit }: PanelParts, tabs: TabOperations) {
  const reservations = new Set<(tabId: string) => boolean>();
  const registryOf = (conversationId?: string) => workbenches.get(conversationId)?.registry;
  const tabOf = (tabId: string, conversationId?: string) => registryOf(conversationId)?.get(tabId);
  const hasUserEntries = (tab: ManagedTab | undefined) => (tab && livePage(tab))?.hasUserEntries ?? false;

  /**
   * Whether the page or file on screen holds text that the user has typed and not sent or saved. The agent then leaves
   * it on screen.
   */
  function isUserWriting(conversationId?: string): boolean {
    const workspace = workbenches.get(conversationId);
    const file = workspace?.file(workspace.activeWorkbenchTabId ?? "");
    return file?.dirty ?? hasUserEntries(workspace?.selectedBrowserTab);
  }

  /**
   * Whether the user has turned to another page than the agent's, or is writing in what is on screen. What the agent
   * opens then stays in the background.
   */
  function isUserBusy(agentTabId: string | undefined, conversationId?: string): boolean {
    const { isUsersChoice, selectedBrowserTab: selected } = workbenches.get(conversationId) ?? {};
    const hasTurned = isUsersChoice && selected !== undefined && selected.state.id !== agentTabId;
    return hasTurned || isUserWriting(conversationId);
  }

  /** The tab's page once it has loaded. Fails with `failure` if the tab is closed meanwhile. */
  async function loadedPage(tab: ManagedTab | undefined, failure: string): Promise<View> {
    if (tab) await pages.ensureTabView(tab).loaded;
    const view = tab && livePage(tab);
    if (!view) throw new Error(failure);
    return view;
  }

  return {
    acquireTab: (tabId: string) => limit.acquireTab(tabId),
    releaseTab: (tabId: string) => limit.releaseTab(tabId),
    getShellUrl: () => `${PAGE_ORIGIN}/`,

    setAgentStatus(status: BrowserAgentStatus, conversationId?: string): void {
      const workspace = workbenches.get(conversationId);
      (workspace ?? workbenches).agentStatus = { ...status };
      workbenches.emitSnapshot(conversationId ?? workbenches.activeConversationId);
    },

    /** Whether closing the tab would lose something that the user has typed there, such as a mail. */
    hasUserEntries: (tabId: string, conversationId?: string) => hasUserEntries(tabOf(tabId, conversationId)),

    isUserWriting,

    isUserBusy,

    /** Puts the agent's tab back on screen after another tool, such as a search, has shown a tab of its own. */
    async showAgentTab(tabId: string, conversationId: string): Promise<void> {
      const shown = workbenches.get(conversationId)?.selectedBrowserTab?.state.id;
      if (shown !== undefined && shown !== tabId && !isUserBusy(tabId, conversationId))
        await tabs.activateTab(tabId, conversationId, false, withoutFocus);
    },

    /** Keeps searches from using the tabs for which `isReserved` is true. The returned function ends that. */
    reserveTabs(isReserved: (tabId: string) => boolean): () => void {
      reservations.add(isReserved);
      return () => reservations.delete(isReserved);
    },

    isReserved: (tabId: string) => [...reservations].some((isReserved) => isReserved(tabId)),

    /** Closes a tab. If it was on screen, the tab `nextId`, to which the agent returns, takes its place. */
    async closeAgentTab(tabId: string, nextId: string | undefined, conversationId: string): Promise<void> {
      const selected = workbenches.get(conversationId)?.selectedBrowserTab?.state.id;
      if (nextId && selected === tabId) await tabs.activateTab(nextId, conversationId, false, withoutFocus);
      await tabs.closeTab(tabId, conversationId, withoutFocus);
    },

    tabsOpenedFrom: (openerId: string | undefined, conversationId?: string): string[] =>
      (registryOf(conversationId)?.list() ?? []).flatMap((tab) =>
        tab.openerId !== undefined && tab.openerId === openerId ? tab.state.id : [],
      ),

    /** Dialogs of the tab's page that were answered automatically since the last call. */
    takeAnsweredDialogs(tabId: string, conversationId?: string): AnsweredDialog[] {
      const tab = tabOf(tabId, conversationId);
      const dialogs = tab?.answeredDialogs ?? [];
      if (tab) tab.answeredDialogs = [];
      return dialogs;
    },

    /** Why the tab's page could not open a new tab, if that has happened since the last call. */
    takeRefusedPopup(tabId: string, conversationId?: string): Error | undefined {
      const tab = tabOf(tabId, conversationId);
      const refused = tab?.refusedPopup;
      if (tab) tab.refusedPopup = undefined;
      return refused;
    },

    /** The page of the active tab. A workbench without browser tabs gets a new one. */
    async getSessionActiveWebContents(conversationId?: string): Promise<View> {
      const workspace = await workbenches.requireWorkspace(conversationId);
      if (!workspace.registry.getActive())
        await tabs.createTab(DEFAULT_NEW_TAB_URL, workspace.conversationId, false);
      return loadedPage(workspace.registry.getActive(), "当前浏览器标签不可用");
    },

    async getTabWebContents(tabId: string, conversationId?: string): Promise<View> {
      const { registry } = await workbenches.requireWorkspace(conversationId);
      return loadedPage(registry.require(tabId), "搜索浏览器标签不可用");
    },

    /** Notes in the panel's tabs by which ids the outside program `agent-browser` knows their pages. */
    reconcileAgentTabs(agentTabs: readonly AgentTab[], conversationId?: string): void {
      const registry = registryOf(conversationId);
      if (!registry) return;
      assignAgentIds(registry, agentTabs);
      workbenches.emitSnapshot(workbenches.activeConversationId);
    },

    filteredAgentTabs(conversationId?: string): AgentTab[] {
      const registry = registryOf(conversationId);
      return (registry?.snapshot() ?? []).flatMap(({ id, agentTabId, title, url }) =>
        agentTabId ? { tabId: agentTabId, title, url, active: id === registry?.getActiveTabId() } : [],
      );
    },

    async activateAgentTab(agentTabId: string, conversationId?: string) {
      const tab = registryOf(conversationId)?.findByAgentTabId(agentTabId);
      if (!tab) throw new Error("Agent 试图访问未受 TavoAgent 管理的浏览器标签");
      return tabs.activateTab(tab.state.id, conversationId);
    },

    getActiveAgentTabId: (conversationId?: string) =>
      registryOf(conversationId)?.getActive()?.state.agentTabId,

    isManagedAgentTab: (agentTabId: string, conversationId?: string) =>
      registryOf(conversationId)?.findByAgentTabId(agentTabId) !== undefined,
  };
}

function assignAgentIds(registry: BrowserTabRegistry, offered: readonly AgentTab[]): void {
  const used = new Set<string>();
  for (const tab of registry.list()) {
    const held = offered.find(({ tabId }) => tabId === tab.state.agentTabId);
    const free = offered.filter(({ tabId }) => !used.has(tabId));
    const chosen = held ?? bestMatch(livePage(tab) ?? tab.state, free);
    if (!chosen) continue;
    registry.assignAgentTabId(tab.state.id, chosen.tabId);
    used.add(chosen.tabId);
  }
}

/**
 * Finds what `agent-browser` calls one of our tabs. The address must be the same. If several have it, the title
 * decides, and then which one is active.
 */
function bestMatch({ url, title }: { url: string; title: string }, free: AgentTab[]): AgentTab | undefined {
  const sameAddress = free.filter((record) => record.url === url);
  const fitting = sameAddress.filter((record) => !record.title || !title || record.title === title);
  const candidates = fitting.length > 0 ? fitting : sameAddress;
  return candidates.find(({ active }) => active) ?? candidates[0];
}
