/*
 * Mirrors the host's browser panel state for the page: one snapshot is shown, and others are kept
 * by conversation. Events from the host go through `receive`, and answers to a change of
 * conversation through `turnTo`; both end in `enter`, which stores the newer of two snapshots by
 * revision and decides whether it is shown. The tab functions share one path, `ask`, which passes
 * the active conversation's id to the call, and their answers are shown if that conversation is
 * still active. `initialize` has to run for host events to arrive.
 */
import { create } from "zustand";
import {
  type BrowserPanelBridge,
  type BrowserPanelSnapshot,
  DEFAULT_PANEL_WIDTH,
  type ProjectExplorerState,
} from "../../shared/browserPanel.ts";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { useNoticeBadgeStore } from "../shell/notices/noticeBadgeStore.ts";

interface BrowserPanelState {
  /** The state of the workbench that is shown. */
  snapshot: BrowserPanelSnapshot;
  /**
   * Keyed by conversation id. The revision and tab count kept here are what the next event is
   * compared with.
   */
  snapshotsBySession: Record<string, BrowserPanelSnapshot>;
  activeConversationId: string | null;
  initialized: boolean;
}

const unavailable: BrowserPanelSnapshot = {
  available: false,
  initialized: true,
  visible: false,
  conversationId: null,
  revision: 0,
  width: DEFAULT_PANEL_WIDTH,
  tabs: [],
  activeTabId: null,
  workbenchTabs: [],
  activeWorkbenchTabId: null,
  agentStatus: { busy: false },
};

/**
 * This page's copy of what the workbenches hold. It never changes a snapshot by itself, but takes what the host sends
 * or answers. In a page without the host its functions do nothing.
 */
export const useBrowserPanelStore = create<BrowserPanelState & ReturnType<typeof actions>>()((set, get) => ({
  snapshot: unavailable,
  snapshotsBySession: {},
  activeConversationId: null,
  initialized: false,
  ...actions(set, get),
}));

type SetState = (state: Partial<BrowserPanelState>) => void;
type GetState = () => BrowserPanelState;

function actions(set: SetState, get: GetState) {
  return { ...sessionActions(set, get), ...tabActions(set, get) };
}

/** Switches between the workbenches of conversations, and keeps the copies of those that are not shown. */
function sessionActions(set: SetState, get: GetState) {
  let unsubscribe: (() => void) | undefined;
  let switches = 0;
  /**
   * Ids of the conversations to which the user is just switching. The host's event about the workbench comes before its
   * answer, and must not count the tabs there as unseen.
   */
  const awaited: string[] = [];

  // Returns the argument itself unless the stored copy has a higher revision, so callers can test
  // by identity whether it was outdated. With revision 5 stored, 4 yields the stored copy and 5
  // the new one.
  const newest = (snapshot: BrowserPanelSnapshot) => {
    const stored = snapshot.conversationId ? get().snapshotsBySession[snapshot.conversationId] : undefined;
    return stored && stored.revision > snapshot.revision ? stored : snapshot;
  };

  // Stores the snapshot in any case, and shows it if asked to or if its conversation is already
  // active. A background update thus leaves `snapshot` alone.
  const enter = (conversationId: string, answer: BrowserPanelSnapshot, makeActive: boolean) => {
    const snapshot = newest(answer);
    const isShown = makeActive || conversationId === get().activeConversationId;
    set({
      snapshotsBySession: { ...get().snapshotsBySession, [conversationId]: snapshot },
      ...(isShown && { snapshot, activeConversationId: conversationId }),
    });
  };

  // Without the copy, the conversation's next snapshot is accepted at any revision, and its tabs
  // are counted from zero.
  const forget = (conversationId: string) => {
    const { [conversationId]: _, ...snapshotsBySession } = get().snapshotsBySession;
    set({ snapshotsBySession });
  };

  const receive = (snapshot: BrowserPanelSnapshot) => {
    const { conversationId, workbenchTabs } = snapshot;
    if (!conversationId) return set({ snapshot });
    if (newest(snapshot) !== snapshot) return;
    const { activeConversationId, snapshotsBySession } = get();
    const isUnseen = conversationId !== activeConversationId && !awaited.includes(conversationId);
    // Badges depend on growth: going from 1 tab to 3 calls `increment` once, and staying at 3 or
    // closing one doesn't call it. This has to come before `enter`, which overwrites the old
    // count.
    if (isUnseen && workbenchTabs.length > (snapshotsBySession[conversationId]?.workbenchTabs.length ?? 0)) {
      useNoticeBadgeStore.getState().increment(conversationId);
    }
    enter(conversationId, snapshot, false);
  };

  const turnTo = async (id: string, makeActive: boolean, ask: () => Promise<BrowserPanelSnapshot>) => {
    // The number is taken before the host is asked. Without `makeActive` it is undefined, which
    // never equals `switches`, so the answer is shown just when its conversation is active
    // already.
    const mine = makeActive ? ++switches : undefined;
    awaited.push(id);
    try {
      const answer = await ask();
      // The user may have gone on to another conversation before the host's answer came. The last conversation that he
      // has chosen decides which workbench is shown, as it does on the host.
      enter(id, answer, mine === switches);
    } finally {
      // Removes one entry, not all with this id: if two switches to `b` overlap, the second still
      // counts as awaited after the first ends. It stands in `finally` so that a failed call
      // doesn't silence later badges.
      awaited.splice(awaited.indexOf(id), 1);
    }
  };

  return {
    async initialize(): Promise<void> {
      if (get().initialized) return;
      const bridge = window.__TAVOAGENT_BROWSER__;
      if (!bridge) return set({ snapshot: unavailable, initialized: true });
      // A call that failed before `initialized` was set may be repeated; its old subscription is
      // dropped so that events aren't received twice.
      unsubscribe?.();
      // Subscribed before the state is asked for, so that no change in between is lost. If an
      // event overtakes the answer, `enter` keeps the higher revision.
      unsubscribe = bridge.onStateChanged(receive);
      const answer = await bridge.getState();
      if (answer.conversationId) enter(answer.conversationId, answer, true);
      else set({ snapshot: answer, activeConversationId: null });
      set({ initialized: true });
    },

    async setConversation(conversationId: string): Promise<void> {
      const bridge = window.__TAVOAGENT_BROWSER__;
      if (bridge) await turnTo(conversationId, true, () => bridge.switchSession(conversationId));
    },

    /** Shows the conversation's first browser tab, or opens one. */
    async openBrowser(conversationId: string): Promise<void> {
      const bridge = window.__TAVOAGENT_BROWSER__;
      if (!bridge) return;
      await turnTo(conversationId, true, async () => {
        // This answer just serves to find the tab. The one from `show`, last in the chain, is what
        // `turnTo` stores.
        const { workbenchTabs, activeWorkbenchTabId } = await bridge.switchSession(conversationId);
        const first = workbenchTabs.find(({ type }) => type === "browser");
        if (!first) await bridge.createTab(undefined, conversationId, true);
        else if (first.id !== activeWorkbenchTabId)
          await bridge.activateWorkbenchTab(first.id, conversationId);
        return bridge.show(conversationId);
      });
    },

    async closeSession(conversationId: string): Promise<void> {
      const bridge = window.__TAVOAGENT_BROWSER__;
      if (!bridge) return;
      // The copy is dropped after the host has closed the session, so a failed call leaves it in
      // place.
      await bridge.closeSession(conversationId);
      forget(conversationId);
    },

    async migrateSession(from: string, to: string): Promise<void> {
      const bridge = window.__TAVOAGENT_BROWSER__;
      if (!bridge) return;
      // Whether `to` may become active is settled before the call: it may if `from` is active now.
      await turnTo(to, get().activeConversationId === from, () => bridge.migrateSession(from, to));
      if (from !== to) forget(from);
    },
  };
}

/** Functions that change the workbench that is shown. */
function tabActions(set: SetState, get: GetState) {
  type Call<Answer> = (bridge: BrowserPanelBridge, active: string | undefined) => Promise<Answer>;

  const ask = async <Answer>(call: Call<Answer>) => {
    const bridge = window.__TAVOAGENT_BROWSER__;
    // Gives undefined without a bridge. The id is read at the time of the call, and null becomes
    // undefined.
    return bridge && call(bridge, get().activeConversationId ?? undefined);
  };
  // Drops the host's answer; a failure still reaches the caller.
  const tell = async (call: Call<unknown>) => void (await ask(call));
  /**
   * Shows the answer, unless the user has moved on to another conversation. The host's events update the copies of
   * workbenches that are not shown.
   */
  const showAnswer = async (call: Call<BrowserPanelSnapshot>) => {
    const snapshot = await ask(call);
    if (snapshot && snapshot.conversationId === get().activeConversationId) set({ snapshot });
  };
  // With no active conversation the host isn't even called, whereas `showAnswer` calls it with an
  // undefined id.
  const inConversation = async (call: Call<BrowserPanelSnapshot>) => {
    if (get().activeConversationId) await showAnswer(call);
  };

  return {
    show: (options?: { focus: boolean }) => showAnswer((host, id) => host.show(id, options)),
    hide: () => showAnswer((host, id) => host.hide(id)),
    setBounds: (bounds: Rectangle) => tell((host) => host.setBounds(bounds)),
    setWidth: (width: number) => tell((host, id) => host.setWidth(width, id)),

    createTab: (url?: string) => showAnswer((host, id) => host.createTab(url, id, true)),
    activateTab: (tabId: string) => showAnswer((host, id) => host.activateTab(tabId, id)),
    closeTab: (tabId: string) => showAnswer((host, id) => host.closeTab(tabId, id)),
    navigate: (tabId: string, url: string) => showAnswer((host, id) => host.navigate(tabId, url, id)),
    back: (tabId: string) => tell((host, id) => host.back(tabId, id)),
    forward: (tabId: string) => tell((host, id) => host.forward(tabId, id)),
    reload: (tabId: string) => tell((host, id) => host.reload(tabId, id)),
    stop: (tabId: string) => tell((host, id) => host.stop(tabId, id)),

    showToolbarMenu: (x: number, y: number, tabId?: string) =>
      tell((host, id) => host.showToolbarMenu(x, y, tabId, id)),
    showAddTabMenu: (x: number, y: number, rootPath: string | null) =>
      tell((host, id) => host.showAddTabMenu(x, y, rootPath, id)),

    openLocalFile: (defaultPath?: string) => showAnswer((host, id) => host.openLocalFile(defaultPath, id)),
    openFile: (filePath: string) => inConversation((host, id) => host.openFile(filePath, id)),
    openFileExplorer: (rootPath: string) => inConversation((host, id) => host.openFileExplorer(rootPath, id)),
    openAuxChat: (auxConversationId: string, title: string) =>
      inConversation((host, id) => host.openAuxChat(auxConversationId, title, id)),
    updateProjectExplorer: (tabId: string, state: Partial<ProjectExplorerState>) =>
      inConversation((host, id) => host.updateProjectExplorer(tabId, state, id)),
    activateWorkbenchTab: (tabId: string) =>
      inConversation((host, id) => host.activateWorkbenchTab(tabId, id)),
    closeWorkbenchTab: (tabId: string) => inConversation((host, id) => host.closeWorkbenchTab(tabId, id)),
    setFileDirty: (tabId: string, dirty: boolean) =>
      inConversation((host, id) => host.setFileDirty(tabId, dirty, id)),
  };
}
