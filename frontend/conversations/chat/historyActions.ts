import { createLogger } from "../../shell/logging/logger.ts";
import { reconcileMessages, sanitizeLoadedMessages } from "../messages/loadedMessages.ts";
import { loadMessagePage } from "../storage/conversationStorage.ts";
import { conversationOf, unreadHistory } from "./addedMessages.ts";
import { type ChatStateAccess, changeConversation, type HistoryWindow } from "./chatState.ts";

/** The most conversations that stay loaded after a switch, the active one included. */
const MAX_LOADED = 5;

const log = createLogger("chatStore");

/** Loads conversations and their older messages, and unloads conversations that are no longer needed. */
export function historyActions({ getState, setState }: ChatStateAccess) {
  const reads = new Map<string, Promise<void>>();

  const changeWindow = (id: string, changes: Partial<HistoryWindow>) =>
    setState(({ historyWindows }) => {
      const window = historyWindows[id];
      return window ? { historyWindows: { ...historyWindows, [id]: { ...window, ...changes } } } : {};
    });

  async function readPage(id: string): Promise<void> {
    changeWindow(id, { loading: true, failed: false });
    try {
      const { beforeOffset } = getState().historyWindows[id] ?? unreadHistory;
      const page = await loadMessagePage(id, beforeOffset ?? undefined);
      const messages = sanitizeLoadedMessages(page.messages);
      setState((state) => ({
        conversations: changeConversation(state.conversations, id, (conversation) => ({
          ...conversation,
          messages: reconcileMessages(messages, conversation.messages),
        })),
      }));
      changeWindow(id, {
        beforeOffset: page.beforeOffset,
        hasMore: page.hasMore,
        unreadableLines: page.unreadableLines,
      });
    } catch (error) {
      log.warn(`The history of ${id} could not be read`, error);
      changeWindow(id, { failed: true });
    } finally {
      changeWindow(id, { loading: false });
    }
  }

  /** Reads the next page of older messages. A call during a read waits for the same page. */
  function read(id: string): Promise<void> {
    const running = reads.get(id);
    if (running) return running;
    const reading = readPage(id).finally(() => reads.delete(id));
    reads.set(id, reading);
    return reading;
  }

  return {
    /** Opens a conversation with its newest messages. If they can't be read, `failed` is set in its history window. */
    async loadConversation(id: string): Promise<void> {
      const entry = getState().conversationIndex.get(id);
      if (!entry) return;
      if (!getState().conversations[id]) {
        setState((state) => ({
          conversations: { ...state.conversations, [id]: conversationOf(entry) },
          historyWindows: { ...state.historyWindows, [id]: unreadHistory },
        }));
      }
      const window = getState().historyWindows[id];
      if (window?.hasMore && window.beforeOffset === null) await read(id);
    },

    /** Loads the next older messages. Also the way to try again after a failure. */
    async loadOlderMessages(id: string): Promise<void> {
      if (getState().historyWindows[id]?.hasMore) await read(id);
    },

    /** Conversations with a run in progress stay loaded. */
    unloadOldConversations(): void {
      const { conversations, historyWindows, activeConversationId } = getState();
      const surplus = Object.values(conversations)
        .filter(({ id }) => id !== activeConversationId)
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
        .slice(MAX_LOADED - 1)
        .filter(({ status }) => status !== "running")
        .map(({ id }) => id);
      if (surplus.length === 0) return;
      setState(() => ({
        conversations: without(conversations, surplus),
        historyWindows: without(historyWindows, surplus),
      }));
    },
  };
}

export function without<Value>(
  record: Record<string, Value>,
  keys: readonly string[],
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}
