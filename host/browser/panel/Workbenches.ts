import {
  type BrowserAgentStatus,
  type BrowserPanelSnapshot,
  DEFAULT_PANEL_WIDTH,
} from "../../../shared/browserPanel.ts";
import { Signal } from "../../../shared/Signal.ts";
import type { ManagedTab } from "./BrowserTabRegistry.ts";
import { type BrowserWorkspace, sanitizeWidth } from "./BrowserWorkspace.ts";
import { LEGACY_WORKSPACE, PanelStateFile } from "./PanelStateFile.ts";
import { moveSavedWorkspace, restoreWorkspace, saveWorkspace } from "./savedWorkspace.ts";

/**
 * The workbenches of one window. A saved one is restored when its conversation is first used. Until then it costs
 * nothing, and goes back into the file just as it was read.
 */
export class Workbenches {
  readonly snapshotEmitted = new Signal<BrowserPanelSnapshot>();
  /** The conversation whose workbench the window shows. */
  activeConversationId: string | null = null;
  /** The panel's width and the agent's status for a conversation that has no workbench of its own yet. */
  width = DEFAULT_PANEL_WIDTH;
  agentStatus: BrowserAgentStatus = { busy: false };
  error: string | undefined;

  readonly #live = new Map<string, BrowserWorkspace>();
  readonly #file: PanelStateFile;
  #saved = new Map<string, unknown>();
  #loading: Promise<void> | undefined;
  #initialized = false;
  #revision = 0;

  constructor(dataDirectory: string) {
    this.#file = new PanelStateFile(dataDirectory, () => ({
      width: this.width,
      conversations: [
        ...this.#saved,
        ...this.list().map((workspace) => [workspace.conversationId, saveWorkspace(workspace)] as const),
      ],
    }));
  }

  initialize(): Promise<void> {
    this.#loading ??= this.#file.load().then((state) => {
      this.width = sanitizeWidth(state?.width);
      this.#saved = new Map(state?.conversations);
      this.#initialized = true;
      this.emitSnapshot(this.activeConversationId);
    });
    return this.#loading;
  }

  /** The conversation's workbench, if it was used since the start. Without an id, that of the active conversation. */
  get(conversationId = this.activeConversationId): BrowserWorkspace | undefined {
    return this.#live.get(conversationId ?? "");
  }

  /** All restored workbenches, the oldest first. */
  list(): BrowserWorkspace[] {
    return [...this.#live.values()];
  }

  allTabs(): ManagedTab[] {
    return this.list().flatMap(({ registry }) => registry.list());
  }

  isActive({ conversationId }: { conversationId: string }): boolean {
    return conversationId === this.activeConversationId;
  }

  /** The conversation's workbench, restored or made if necessary. Without an id, that of the active conversation. */
  async requireWorkspace(conversationId?: string): Promise<BrowserWorkspace> {
    await this.initialize();
    const id = (conversationId ?? this.activeConversationId ?? "").trim();
    if (id === "") throw new Error("conversationId 不能为空");
    return this.#live.get(id) ?? this.#restore(id);
  }

  #restore(id: string): BrowserWorkspace {
    const key = this.#saved.has(id) ? id : LEGACY_WORKSPACE;
    const workspace = restoreWorkspace(id, this.#saved.get(key), this.width);
    this.#saved.delete(key);
    this.#live.set(id, workspace);
    return workspace;
  }

  /** Drops the conversation's workbench. The caller closes its pages. */
  forget(conversationId: string): void {
    this.#live.delete(conversationId);
    this.#saved.delete(conversationId);
    if (this.activeConversationId === conversationId) this.activeConversationId = null;
  }

  /** Gives a conversation's workbench to another conversation, unless that has one already, restored or saved. */
  move(from: string, to: string): void {
    if (this.activeConversationId === from) this.activeConversationId = to;
    if (this.#live.has(to) || this.#saved.has(to)) return;
    const workspace = this.#live.get(from);
    if (workspace) {
      workspace.moveTo(to);
      this.#live.set(to, workspace);
    } else if (this.#saved.has(from)) this.#saved.set(to, moveSavedWorkspace(this.#saved.get(from), to));
    this.forget(from);
  }

  /** Unlike `requireWorkspace`, this restores or makes no workbench. */
  snapshot(conversationId: string | null): BrowserPanelSnapshot {
    const workspace = this.get(conversationId);
    return {
      available: true,
      initialized: this.#initialized,
      visible: workspace?.visible ?? false,
      conversationId,
      revision: this.#revision,
      width: workspace?.width ?? this.width,
      tabs: workspace?.registry.snapshot() ?? [],
      activeTabId: workspace?.registry.getActiveTabId() ?? null,
      workbenchTabs: workspace?.getWorkbenchTabs() ?? [],
      activeWorkbenchTabId: workspace?.activeWorkbenchTabId ?? null,
      agentStatus: { ...(workspace?.agentStatus ?? this.agentStatus) },
      ...(this.error !== undefined && { error: this.error }),
    };
  }

  /** Sends the panel a snapshot, but saves nothing. */
  emitSnapshot(conversationId: string | null): BrowserPanelSnapshot {
    this.#revision++;
    const snapshot = this.snapshot(conversationId);
    this.snapshotEmitted.emit(snapshot);
    return snapshot;
  }

  /** Sends the panel a snapshot, and saves the workbenches soon. */
  commit({ conversationId }: { conversationId: string }): BrowserPanelSnapshot {
    this.schedulePersist();
    return this.emitSnapshot(conversationId);
  }

  schedulePersist(): void {
    // Before the file has been read, writing would lose the workbenches in it.
    if (this.#initialized) this.#file.schedulePersist();
  }

  async close(): Promise<void> {
    await this.initialize();
    await this.#file.close();
  }
}
