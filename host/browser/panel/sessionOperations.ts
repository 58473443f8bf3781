import type { Rectangle } from "../../../shared/Rectangle.ts";
import { sanitizeWidth } from "./BrowserWorkspace.ts";
import type { PanelParts } from "./PanelParts.ts";

/**
 * Operations on whole workbenches: which one is active, whether it is open, and what becomes of it when its
 * conversation is deleted.
 */
export function sessionOperations({ workbenches, screen, pages }: PanelParts) {
  let switchRevision = 0;
  const getSnapshot = () => workbenches.snapshot(workbenches.activeConversationId);

  return {
    initialize: () => workbenches.initialize(),
    getSnapshot,
    /** A snapshot of what is loaded at the moment. Unlike `prepareSession`, this restores no saved workbench. */
    getSessionSnapshot: (conversationId: string | null) => workbenches.snapshot(conversationId),
    isForegroundSession: (conversationId: string) => workbenches.isActive({ conversationId }),

    /** Restores a conversation's workbench without making it the active one. */
    async prepareSession(conversationId?: string) {
      return workbenches.snapshot((await workbenches.requireWorkspace(conversationId)).conversationId);
    },

    /**
     * Makes a conversation's workbench the active one, but shows no web page yet: the window may still be showing the
     * tabs of the previous conversation.
     */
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

    /** Opens the panel. Without `focus`, the keyboard stays with whatever the user is typing in. */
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

    /** Also becomes the width of workbenches that are made later. */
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
      // While something covered the page, it may have been unloaded: load it again.
      if (!active) pages.ensureActiveBrowserView(workspace);
      screen.attachActiveView(workspace, false);
    },

    /** The panel shows this error until a call without `text` clears it. */
    setError(text?: string): void {
      const before = workbenches.error;
      workbenches.error = text || undefined;
      if (workbenches.error !== before) workbenches.emitSnapshot(workbenches.activeConversationId);
    },

    /** Closes the workbench of a deleted conversation. Returns a snapshot of the one that is active afterwards. */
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
