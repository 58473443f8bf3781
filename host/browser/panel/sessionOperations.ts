import type { Rectangle } from "../../../shared/Rectangle.ts";
import { sanitizeWidth } from "./BrowserWorkspace.ts";
import type { PanelParts } from "./PanelParts.ts";

/** Whole workbenches: which is the active one, whether it is open, and what becomes of it with its conversation. */
export function sessionOperations({ workbenches, screen, pages }: PanelParts) {
  let switchRevision = 0;
  const getSnapshot = () => workbenches.snapshot(workbenches.activeConversationId);

  return {
    initialize: () => workbenches.initialize(),
    getSnapshot,
    /** Answers from what exists, and restores nothing. */
    getSessionSnapshot: (conversationId: string | null) => workbenches.snapshot(conversationId),
    isForegroundSession: (conversationId: string) => workbenches.isActive({ conversationId }),

    /** Restores a workbench without making it the active one. */
    async prepareSession(conversationId?: string) {
      return workbenches.snapshot((await workbenches.requireWorkspace(conversationId)).conversationId);
    },

    /** Puts no page on screen: the window may still show the tabs of the conversation before. */
    async switchSession(conversationId = "") {
      const mine = ++switchRevision;
      const workspace = await workbenches.requireWorkspace(conversationId);
      if (workbenches.isActive(workspace) || mine !== switchRevision) {
        return workbenches.snapshot(workspace.conversationId);
      }
      screen.detachAttachedView();
      workbenches.activeConversationId = workspace.conversationId;
      pages.ensureActiveBrowserView(workspace);
      return workbenches.commit(workspace);
    },

    /** Without `focus` the user goes on typing where he is. */
    async show(conversationId?: string, { focus = true } = {}) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      workspace.visible = true;
      pages.ensureActiveBrowserView(workspace);
      screen.attachActiveView(workspace, focus);
      return workbenches.commit(workspace);
    },

    async hide(conversationId?: string) {
      const id = conversationId?.trim() || workbenches.activeConversationId;
      if (!id) {
        screen.detachAttachedView();
        return workbenches.emitSnapshot(null);
      }
      const workspace = await workbenches.requireWorkspace(id);
      workspace.visible = false;
      screen.attachActiveView(workspace, false);
      return workbenches.commit(workspace);
    },

    setBounds: (bounds: Rectangle) => screen.setBounds(bounds),

    /** New workbenches get this width, too. */
    async setWidth(width: number, conversationId?: string) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      workspace.width = sanitizeWidth(width, workspace.width);
      workbenches.width = workspace.width;
      return workbenches.commit(workspace);
    },

    setOverlayActive(active: boolean): void {
      screen.overlayActive = active;
      const workspace = workbenches.get();
      if (!workspace) return;
      // The page may have been unloaded while it was out of sight.
      if (!active) pages.ensureActiveBrowserView(workspace);
      screen.attachActiveView(workspace, false);
    },

    /** Stands in the panel until it is cleared. */
    setError(text?: string): void {
      const before = workbenches.error;
      workbenches.error = text || undefined;
      if (workbenches.error !== before) workbenches.emitSnapshot(workbenches.activeConversationId);
    },

    /** For a deleted conversation. Answers the snapshot of the one that is active afterwards. */
    async closeSession(conversationId: string) {
      await workbenches.initialize();
      for (const tab of workbenches.get(conversationId ?? null)?.registry.list() ?? []) pages.close(tab);
      workbenches.forget(conversationId);
      workbenches.commit({ conversationId });
      return getSnapshot();
    },

    async migrateSession(from: string, to: string) {
      await workbenches.initialize();
      if (!to?.trim()) throw new Error("conversationId 不能为空");
      if (from === to) return workbenches.snapshot(to);
      const shown = workbenches.get();
      workbenches.move(from, to);
      if (workbenches.get() !== shown) screen.detachAttachedView();
      return workbenches.commit({ conversationId: to });
    },
  };
}
