import type { ChatConversation, ChatMessage, ConversationIndexEntry } from "../../../shared/conversation.ts";
import { snapshotUserUpload } from "../outputs/outputSnapshots.ts";
import { derivePlaceholderTitle, getDefaultConvTitle } from "../titles/placeholderTitle.ts";
import type { ChatState, HistoryWindow } from "./chatState.ts";
import { storeMessage } from "./replacedTurns.ts";

/** The history window of a new conversation, of which the host has nothing stored. */
export const emptyHistory: HistoryWindow = {
  beforeOffset: null,
  hasMore: false,
  loading: false,
  failed: false,
  unreadableLines: 0,
};

/** The history window of a conversation whose stored messages have not been read yet. */
export const unreadHistory: HistoryWindow = { ...emptyHistory, hasMore: true };

export function conversationOf(entry: ConversationIndexEntry): ChatConversation {
  const { messageCount: _, ...metadata } = entry;
  return { ...metadata, messages: [], status: "idle" };
}

/** The title that the conversation gets from its first user message, while it has none of its own. */
export function placeholderTitle(title: string, message: ChatMessage): string | undefined {
  if (message.role !== "user" || title !== getDefaultConvTitle()) return undefined;
  return derivePlaceholderTitle(message.content);
}

/**
 * Adds messages after the one with the id `afterMessageId`, or at the end. If the conversation is not loaded, it is
 * opened without its stored history, so that a run can write into it at once.
 */
export function withAddedMessages(
  state: ChatState,
  id: string,
  added: ChatMessage[],
  afterMessageId?: string,
): Pick<ChatState, "conversations" | "conversationIndex" | "historyWindows" | "pendingAgentName"> {
  const entry = state.conversationIndex.get(id);
  if (!entry) return state;
  const conversation = state.conversations[id] ?? conversationOf(entry);
  const window = state.historyWindows[id] ?? unreadHistory;
  const anchor = conversation.messages.findLastIndex((message) => message.id === afterMessageId);
  const messages = conversation.messages.toSpliced(anchor === -1 ? Infinity : anchor + 1, 0, ...added);
  const changes = {
    title:
      added.map((message) => placeholderTitle(conversation.title, message)).find(Boolean) ??
      conversation.title,
    updatedAt: Date.now(),
  };
  const historyUnread = window.hasMore && window.beforeOffset === null;
  const messageCount = historyUnread
    ? entry.messageCount + added.length
    : (window.beforeOffset ?? 0) + messages.length;
  return {
    pendingAgentName: null,
    conversations: { ...state.conversations, [id]: { ...conversation, ...changes, messages } },
    conversationIndex: new Map(state.conversationIndex).set(id, { ...entry, ...changes, messageCount }),
    historyWindows: { ...state.historyWindows, [id]: window },
  };
}

/** Stores a message that has entered a conversation, and copies of the images that the user attached. */
export function persistAddedMessage(conversationId: string, message: ChatMessage): void {
  storeMessage(conversationId, message);
  if (message.role !== "user" || typeof message.content === "string") return;
  for (const block of message.content) {
    if (block.type !== "image" || !block.filePath) continue;
    snapshotUserUpload(conversationId, block.filePath, message.id, "image").catch(() => {});
  }
}
