import { randomUUID } from "node:crypto";
import type { View } from "../../../desktop/views/View.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import { DEFAULT_NEW_TAB_URL } from "../../../shared/browserPanel.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { leavesSchemeOpen, normalizeBrowserUrl } from "../navigationPolicy.ts";
import { livePage, type ManagedTab, updateTab } from "./BrowserTabRegistry.ts";
import type { BrowserWorkspace } from "./BrowserWorkspace.ts";
import type { PanelParts } from "./PanelParts.ts";
import { browserWorkbenchId } from "./workbenchIds.ts";

const MIN_ZOOM = 0.25;
const MAX_ZOOM = 5;

export interface NewTabOptions {
  id?: string;
  /** Without it the user goes on typing where he is. */
  focus?: boolean;
  /** The user keeps the page that he is at: the tab is neither selected nor shown. */
  behind?: boolean;
  /** The tab whose page wants it. */
  openerId?: string;
  /** Called before its page can begin to load. */
  onPage?(view: View): void;
}

export type TabOperations = ReturnType<typeof tabOperations>;

/**
 * Browser tabs. The screen and the snapshot change together and before any wait for a load: else one tab's page
 * would stand under another's address for as long as a server takes. Without `focus` the user goes on typing where
 * he is: so call them for the agent.
 */
export function tabOperations({ workbenches, screen, pages }: PanelParts, window: AppWindow) {
  async function requireTab(tabId: string, conversationId?: string) {
    const workspace = await workbenches.requireWorkspace(conversationId);
    return { workspace, tab: workspace.registry.require(tabId) };
  }

  /** The page of the given tab, else of the active one. */
  async function pageOf(tabId?: string, conversationId?: string) {
    const { registry } = await workbenches.requireWorkspace(conversationId);
    const tab = tabId ? registry.require(tabId) : registry.getActive();
    return tab && pages.ensureTabView(tab).view;
  }

  async function answerAbout(workspace: BrowserWorkspace, loaded: Promise<unknown> | undefined) {
    const snapshot = workbenches.commit(workspace);
    if (!loaded) return snapshot;
    await loaded;
    return workbenches.snapshot(workspace.conversationId);
  }

  function addTab(
    workspace: BrowserWorkspace,
    url: string,
    { id = randomUUID(), openerId, behind, onPage, focus = true }: NewTabOptions,
  ): { loaded: Promise<unknown> } {
    const { activeWorkbenchTabId: selected, registry } = workspace;
    const active = registry.getActiveTabId();
    const selectAsBefore = () => {
      workspace.select(selected);
      if (active) registry.setActive(active);
    };
    // While the agent is at work, the user can open links in his own tabs.
    const isAgents = !focus && (openerId === undefined || registry.get(openerId)?.state.isAgents === true);
    const tab = workspace.addBrowserTab({ id, url, title: "", lastAccessTime: Date.now(), isAgents });
    tab.openerId = openerId;
    tab.isSchemeOpen = leavesSchemeOpen(url);
    try {
      const { view, loaded } = pages.ensureTabView(tab);
      onPage?.(view);
      if (behind) selectAsBefore();
      return { loaded };
    } catch (error) {
      workspace.remove(browserWorkbenchId(id), () => null);
      selectAsBefore();
      throw error;
    }
  }

  async function activateTab(
    tabId: string,
    conversationId?: string,
    waitForInitialLoad = true,
    { focus = true } = {},
  ) {
    const { workspace, tab } = await requireTab(tabId, conversationId);
    const { loaded } = pages.ensureTabView(tab);
    updateTab(tab, { lastAccessTime: Date.now() });
    workspace.select(browserWorkbenchId(tabId));
    workspace.isUsersChoice = focus;
    screen.attachActiveView(workspace, focus);
    return answerAbout(workspace, waitForInitialLoad ? loaded : undefined);
  }

  /** For a page that holds something that the user has written: he sees it while he decides. */
  async function mayLose(workspace: BrowserWorkspace, tab: ManagedTab): Promise<boolean> {
    if (tab !== workspace.selectedBrowserTab)
      await activateTab(tab.state.id, workspace.conversationId, false);
    await window.show();
    return !screen.shows(tab) || (livePage(tab)?.askToLeave() ?? true);
  }

  /** False when there is nowhere to go. */
  function go(direction: "goBack" | "goForward") {
    return async (tabId: string, conversationId?: string, { focus = true } = {}): Promise<boolean> => {
      const { workspace, tab } = await requireTab(tabId, conversationId);
      if (focus) livePage(tab)?.used.emit();
      // The page may have a question first.
      screen.attachActiveView(workspace, focus);
      return (await livePage(tab)?.[direction]()) ?? false;
    };
  }

  return {
    /** The new tab is the selected one. Only in the foreground does its page come on screen at once. */
    async createTab(
      url = DEFAULT_NEW_TAB_URL,
      conversationId?: string,
      foreground = true,
      waitForInitialLoad = true,
      options: NewTabOptions = {},
    ) {
      const { focus = true, behind = false } = options;
      const workspace = await workbenches.requireWorkspace(conversationId);
      const { loaded } = addTab(workspace, url, options);
      if (!behind) workspace.isUsersChoice = focus;
      if (foreground || behind) screen.attachActiveView(workspace, focus && !behind);
      else if (workbenches.isActive(workspace)) screen.detachAttachedView();
      return answerAbout(workspace, waitForInitialLoad ? loaded : undefined);
    },

    activateTab,

    async closeTab(tabId: string, conversationId?: string, { focus = true } = {}) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      const known = workspace.registry.get(tabId);
      const isAsked = focus && known !== undefined && (await livePage(known)?.holdsUserEntries());
      // Not earlier: the user may have turned to another tab just before this one was to close.
      const selected = workspace.activeWorkbenchTabId ?? "";
      const isClosing = !isAsked || (await mayLose(workspace, known));
      // The user can take his time.
      const tab = workspace.registry.get(tabId);
      if (!tab || !isClosing) return workbenches.snapshot(workspace.conversationId);
      pages.close(tab);
      workspace.remove(browserWorkbenchId(tabId), (order) =>
        order.includes(selected) ? selected : order.at(-1),
      );
      pages.ensureActiveBrowserView(workspace);
      screen.attachActiveView(workspace, focus);
      return workbenches.commit(workspace);
    },

    /** In any conversation. */
    async holdsUserEntries(): Promise<boolean> {
      const pages = workbenches.allTabs().map((tab) => livePage(tab)?.holdsUserEntries());
      return (await Promise.all(pages)).includes(true);
    },

    /** Whether a window may close that takes its tabs along. */
    async mayCloseTabs(conversationId: string): Promise<boolean> {
      const workspace = await workbenches.requireWorkspace(conversationId);
      for (const tab of workspace.registry.list())
        if ((await livePage(tab)?.holdsUserEntries()) && !(await mayLose(workspace, tab))) return false;
      return true;
    },

    /** Takes an address or what the user typed. Waits for the load, and fails with its failure. */
    async navigate(
      tabId: string,
      text: string,
      conversationId?: string,
      { focus = true, needsPage = false } = {},
    ) {
      const url = normalizeBrowserUrl(text);
      const { workspace, tab } = await requireTab(tabId, conversationId);
      // The address that an unloaded tab had belongs into its history.
      if (!livePage(tab) && !tab.state.loadError) await pages.ensureTabView(tab).loaded;
      if (focus) livePage(tab)?.used.emit();
      tab.isSchemeOpen = leavesSchemeOpen(text);
      const loaded = pages.load(workspace.registry.require(tabId), url);
      updateTab(tab, { isAgents: !focus });
      screen.attachActiveView(workspace, focus);
      workbenches.emitSnapshot(workspace.conversationId);
      const failure = await loaded;
      if (tab.state.loadError) throw new Error(tab.state.loadError.description);
      if (needsPage && failure) throw new Failure("browser.noPage");
      return workbenches.snapshot(workspace.conversationId);
    },

    /** Answers once the load has begun. */
    async reload(tabId: string, conversationId?: string, { focus = true } = {}): Promise<void> {
      const { workspace, tab } = await requireTab(tabId, conversationId);
      const begun = pages.reload(tab);
      screen.attachActiveView(workspace, focus);
      workbenches.emitSnapshot(workspace.conversationId);
      await begun;
    },

    goBack: go("goBack"),
    goForward: go("goForward"),

    async stop(tabId: string, conversationId?: string): Promise<void> {
      livePage((await requireTab(tabId, conversationId)).tab)?.stop();
    },

    async openDevTools(tabId?: string, conversationId?: string): Promise<void> {
      const view = await pageOf(tabId, conversationId);
      if (!view) throw new Failure("browser.noTab");
      await view.openDevTools(window);
    },

    async getZoomFactor(tabId?: string, conversationId?: string): Promise<number> {
      return (await pageOf(tabId, conversationId))?.zoom ?? 1;
    },

    /** Answers the factor that holds now. */
    async setZoomFactor(zoomFactor: number, tabId?: string, conversationId?: string): Promise<number> {
      const view = await pageOf(tabId, conversationId);
      if (!view) return 1;
      const applied = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoomFactor));
      view.setZoom(applied);
      return applied;
    },
  };
}
