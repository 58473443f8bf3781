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
  /** False if the keyboard is to stay with whatever the user is typing in. */
  focus?: boolean;
  /** Opens the tab in the background: it is neither selected nor shown. */
  behind?: boolean;
  /** Id of the tab whose page wants the new one. */
  openerId?: string;
  /** Called with the tab's page before that can begin to load. */
  onPage?(view: View): void;
}

export type TabOperations = ReturnType<typeof tabOperations>;

/**
 * Operations on browser tabs. Each changes the screen and the snapshot together, before it waits for a load: otherwise
 * one tab's page would stand under another's address until the server answers. Tools of the agent pass `focus: false`,
 * so that the keyboard stays with whatever the user is typing in.
 */
export function tabOperations({ workbenches, screen, pages }: PanelParts, window: AppWindow) {
  async function requireTab(tabId: string, conversationId?: string) {
    const workspace = await workbenches.requireWorkspace(conversationId);
    return { workspace, tab: workspace.registry.require(tabId) };
  }

  /** The page of the given tab; without an id, that of the active tab. */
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
    // A tab opened while the agent works still belongs to the user if he clicked the link in a tab of his own.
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

  /**
   * Asks the user whether he leaves a page in which he has typed something. The page is put on screen first, so that he
   * sees what he would lose.
   */
  async function mayLose(workspace: BrowserWorkspace, tab: ManagedTab): Promise<boolean> {
    if (tab !== workspace.selectedBrowserTab)
      await activateTab(tab.state.id, workspace.conversationId, false);
    await window.show();
    return !screen.shows(tab) || (livePage(tab)?.askToLeave() ?? true);
  }

  /** The returned function gives false when there is no page to go to. */
  function go(direction: "goBack" | "goForward") {
    return async (tabId: string, conversationId?: string, { focus = true } = {}): Promise<boolean> => {
      const { workspace, tab } = await requireTab(tabId, conversationId);
      if (focus) livePage(tab)?.used.emit();
      // The page is shown first, since it may ask the user whether he really wants to leave it.
      screen.attachActiveView(workspace, focus);
      return (await livePage(tab)?.[direction]()) ?? false;
    };
  }

  return {
    /** Opens a tab and selects it. Its page comes on screen at once only with `foreground`. */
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
      // Read only now: while the page was asked for unsent text, the user may have turned to another tab.
      const selected = workspace.activeWorkbenchTabId ?? "";
      const isClosing = !isAsked || (await mayLose(workspace, known));
      // Looked up again: while the user was thinking about his answer, the tab may have been closed.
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

    /** Whether any page of any conversation holds text that the user has typed and not sent. */
    async holdsUserEntries(): Promise<boolean> {
      const pages = workbenches.allTabs().map((tab) => livePage(tab)?.holdsUserEntries());
      return (await Promise.all(pages)).includes(true);
    },

    /** Asks the user about each page in which he has typed something, before a window closes. False if he stays. */
    async mayCloseTabs(conversationId: string): Promise<boolean> {
      const workspace = await workbenches.requireWorkspace(conversationId);
      for (const tab of workspace.registry.list())
        if ((await livePage(tab)?.holdsUserEntries()) && !(await mayLose(workspace, tab))) return false;
      return true;
    },

    /** Loads an address, or whatever the user typed for one. Waits for the load, and fails if that does. */
    async navigate(
      tabId: string,
      text: string,
      conversationId?: string,
      { focus = true, needsPage = false } = {},
    ) {
      const url = normalizeBrowserUrl(text);
      const { workspace, tab } = await requireTab(tabId, conversationId);
      // An unloaded tab first loads its old address, so that the user can go back to it.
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

    /** Resolves when the load has begun, not when it has ended. */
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

    /** Returns the zoom that was applied, which is kept within limits. */
    async setZoomFactor(zoomFactor: number, tabId?: string, conversationId?: string): Promise<number> {
      const view = await pageOf(tabId, conversationId);
      if (!view) return 1;
      const applied = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoomFactor));
      view.setZoom(applied);
      return applied;
    },
  };
}
