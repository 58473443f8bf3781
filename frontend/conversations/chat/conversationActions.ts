import type { ChatConversation, ConversationIndexEntry } from "../../../shared/conversation.ts";
import { generateId } from "../../../shared/generateId.ts";
import type { ActiveModelSelection } from "../../../shared/providers.ts";
import { type ConversationExecutionMode, normalizeConversationExecutionMode } from "../../../shared/run.ts";
import { Signal } from "../../../shared/Signal.ts";
import { projectOfChatsIn } from "../projects/projectStore.ts";
import { conversationRemovals } from "../storage/conversationStorage.ts";
import { generatedTitleGate } from "../titles/generatedTitleGate.ts";
import { getDefaultConvTitle } from "../titles/placeholderTitle.ts";
import { useTodoProjectionStore } from "../todos/todoProjectionStore.ts";
import { useWorkspaceStore } from "../workspace/workspaceStore.ts";
import { abortRun } from "./abortControllers.ts";
import { conversationOf, emptyHistory } from "./addedMessages.ts";
import {
  type ChatStateAccess,
  changeConversation,
  type ListedConversations,
  withChangedOutputs,
  withMetadata,
} from "./chatState.ts";
import { type historyActions, without } from "./historyActions.ts";

/** Emits the id of a deleted conversation, so that every domain drops what it keeps for it. */
export const conversationDeleted = new Signal<string>();

export interface NewConversationOptions
  extends Partial<
    Pick<
      ChatConversation,
      "projectId" | "scheduledTaskId" | "triggerId" | "imChannelId" | "imPlatform" | "digitalHumanProductId"
    >
  > {
  executionMode?: ConversationExecutionMode;
  /** A side chat of the workbench. It is deleted when its tab is closed, and at the next start at the latest. */
  aux?: boolean;
  /** Leaves the active conversation and the current workspace as they are. */
  skipActivate?: boolean;
}

/** Whole conversations: the list, the active one, and their settings. */
export function conversationActions(
  { getState, setState }: ChatStateAccess,
  { loadConversation, unloadOldConversations }: ReturnType<typeof historyActions>,
) {
  let switches = 0;

  const followWorkspace = (id: string | null) => {
    const { conversationIndex } = getState();
    useWorkspaceStore.getState().setWorkspace((id && conversationIndex.get(id)?.workspacePath) || null);
  };

  const change = (id: string, metadata: Parameters<typeof withMetadata>[2]) =>
    setState((state) => withMetadata(state, id, metadata));

  /**
   * Deletes the conversations in one step. Deleting thousands one by one would copy, compare and store the whole list
   * for each.
   */
  function deleteConversations(ids: readonly string[]): void {
    const { conversationIndex, activeConversationId } = getState();
    const deleted = ids.flatMap((id) => conversationIndex.get(id) ?? []);
    if (deleted.length === 0) return;
    for (const { id } of deleted) {
      generatedTitleGate.release(id);
      abortRun(id);
    }
    const active = deleted.find(({ id }) => id === activeConversationId);
    const left = new Map(getState().conversationIndex);
    for (const { id } of deleted) left.delete(id);
    const successor = active
      ? findNextActiveConversation(new Map(left).set(active.id, active), active.id)
      : null;
    setState((state) => ({
      conversations: without(state.conversations, ids),
      conversationIndex: left,
      historyWindows: without(state.historyWindows, ids),
      ...(active && { activeConversationId: successor }),
    }));
    conversationRemovals.add(
      ...deleted.map(({ id, workspacePath }) => ({ conversationId: id, workspacePath })),
    );
    for (const { id } of deleted) {
      useTodoProjectionStore.getState().clearSnapshot(id);
      conversationDeleted.emit(id);
    }
    if (!active) return;
    switches++;
    followWorkspace(successor);
    if (successor) void loadConversation(successor);
  }

  return {
    createConversation(workspacePath?: string | null, options: NewConversationOptions = {}): string {
      const entry = newEntry(workspacePath || null, options);
      setState((state) => ({
        conversations: { ...state.conversations, [entry.id]: conversationOf(entry) },
        conversationIndex: new Map(state.conversationIndex).set(entry.id, entry),
        historyWindows: { ...state.historyWindows, [entry.id]: emptyHistory },
        ...(!options.skipActivate && { activeConversationId: entry.id }),
      }));
      if (!options.skipActivate) {
        switches++;
        followWorkspace(entry.id);
      }
      return entry.id;
    },

    /** Shows a conversation once it is loaded. Of overlapping switches the last one wins. */
    async switchConversation(id: string): Promise<void> {
      const mine = ++switches;
      await loadConversation(id);
      if (mine !== switches) return;
      setState(() => ({ activeConversationId: id }));
      unloadOldConversations();
      followWorkspace(id);
    },

    /** Shows the welcome page; the next message sent from there begins a conversation. */
    startNewConversation(): void {
      switches++;
      setState(() => ({ activeConversationId: null, pendingAgentName: null }));
      followWorkspace(null);
    },

    setConversationWorkspace: (id: string, path: string | null) => change(id, { workspacePath: path }),
    setConversationProject: (id: string, projectId?: string) =>
      change(id, { projectId, removedFromProject: projectId ? undefined : true }),
    setConversationModel: (id: string, selection: ActiveModelSelection) =>
      change(id, { activeModel: selection }),
    setConversationExecutionMode: (id: string, mode: ConversationExecutionMode) =>
      change(id, { executionMode: normalizeConversationExecutionMode(mode) }),

    outputsChanged: (id: string) => setState((state) => withChangedOutputs(state, id)),

    toggleConversationPin(id: string): void {
      const pinned = !getState().conversationIndex.get(id)?.pinned;
      change(id, { pinned, pinnedAt: pinned ? Date.now() : undefined });
    },

    /**
     * Adds an MCP server to those that the conversation's runs use, or takes it out, until the conversation is
     * unloaded. With none chosen, its runs use all enabled servers.
     */
    toggleMCPServer: (id: string, serverName: string) =>
      setState(({ conversations }) => ({
        conversations: changeConversation(
          conversations,
          id,
          ({ enabledMCPServers = [], ...conversation }) => {
            const chosen = enabledMCPServers.includes(serverName)
              ? enabledMCPServers.filter((name) => name !== serverName)
              : [...enabledMCPServers, serverName];
            return { ...conversation, ...(chosen.length > 0 && { enabledMCPServers: chosen }) };
          },
        ),
      })),

    renameConversation(id: string, title: string): void {
      generatedTitleGate.release(id);
      change(id, { title });
    },

    /** Takes over the title that the model has proposed. An empty title means that it proposes none. */
    applyGeneratedTitle(id: string, title: string): void {
      if (generatedTitleGate.claim(id) && title.trim()) change(id, { title: title.trim() });
    },

    deleteConversation: (id: string) => deleteConversations([id]),
    deleteConversations,
  };
}

function newEntry(workspacePath: string | null, options: NewConversationOptions): ConversationIndexEntry {
  const now = Date.now();
  const { scheduledTaskId, triggerId, imChannelId, imPlatform, digitalHumanProductId, executionMode } =
    options;
  const projectId = options.projectId || (workspacePath && projectOfChatsIn(workspacePath)?.id);
  return {
    id: generateId(),
    title: getDefaultConvTitle(),
    createdAt: now,
    updatedAt: now,
    messageCount: 0,
    workspacePath,
    ...(scheduledTaskId && { scheduledTaskId }),
    ...(triggerId && { triggerId }),
    ...(imChannelId && { imChannelId, imPlatform }),
    ...(projectId && { projectId }),
    ...(digitalHumanProductId && { digitalHumanProductId }),
    ...(executionMode && { executionMode: normalizeConversationExecutionMode(executionMode) }),
    ...(options.aux && { aux: true }),
  };
}

/**
 * The conversation to open when this one is deleted: the next newer one of the same project or task, or else the next
 * older one.
 */
export function findNextActiveConversation(index: ListedConversations, deletedId: string): string | null {
  const deleted = index.get(deletedId);
  if (!deleted) return null;
  const group = [...index.values()]
    .filter(
      (entry) =>
        !entry.aux &&
        entry.scheduledTaskId === deleted.scheduledTaskId &&
        entry.triggerId === deleted.triggerId &&
        entry.projectId === deleted.projectId,
    )
    .toSorted((a, b) => b.createdAt - a.createdAt);
  const place = group.indexOf(deleted);
  return (group[place - 1] ?? group[place + 1])?.id ?? null;
}
