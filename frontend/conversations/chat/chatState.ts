import type { ChatConversation, ChatMessage, ConversationIndexEntry } from "../../../shared/conversation.ts";
import type { MessageUsage } from "../../../shared/run.ts";
import type { PendingInput } from "./pendingInput.ts";

/** How much of a loaded conversation's history is in memory. */
export interface HistoryWindow {
  /** Position of the oldest loaded message among all stored ones; null while none has been read. */
  beforeOffset: number | null;
  /** The host holds older messages, or may hold them. */
  hasMore: boolean;
  loading: boolean;
  /** The last read failed: what is in memory is not the whole history. Reading again may help. */
  failed: boolean;
  /** How many lines of the stored history are damaged. What they held is lost. */
  unreadableLines: number;
}

/**
 * The index entries by conversation id. This is a `Map` because each step of a turn copies all entries, which takes ten
 * times longer with an object.
 */
export type ListedConversations = ReadonlyMap<string, ConversationIndexEntry>;

export type AgentStatus = "idle" | "thinking" | "streaming" | "tool-calling";

export interface ChatState extends PendingInput {
  /** Loaded conversations. */
  conversations: Record<string, ChatConversation>;
  /** Every known conversation. */
  conversationIndex: ListedConversations;
  /** The host's index has been read, so `conversationIndex` names every conversation there is. */
  indexComplete: boolean;
  /** Null: the welcome page is shown. */
  activeConversationId: string | null;
  historyWindows: Record<string, HistoryWindow>;
  /**
   * Counts up when a conversation's output files have changed without a new message, so that views look for them again.
   */
  outputsRev: Record<string, number>;
  /** One agent status for the whole page, however many runs there are. Each conversation also has its own `status`. */
  agentStatus: AgentStatus;
  currentTool: string | null;
  thinkingStartTime: number | null;
  activeAgentNames: string[];
  currentUsage: MessageUsage | null;
}

/** What the actions need of the store. A change that returns the state unchanged notifies no subscriber. */
export interface ChatStateAccess {
  getState(): ChatState;
  setState(change: (state: ChatState) => Partial<ChatState>): void;
}

// The functions below copy only the objects that a change touches. So streaming into a conversation of thousands of
// messages stays cheap, and views of the other messages need not render again.

type Conversations = ChatState["conversations"];

export function changeConversation(
  conversations: Conversations,
  id: string,
  change: (conversation: ChatConversation) => ChatConversation,
): Conversations {
  const conversation = conversations[id];
  return conversation ? { ...conversations, [id]: change(conversation) } : conversations;
}

export function changeMessage(
  messages: ChatMessage[],
  messageId: string,
  change: (message: ChatMessage) => ChatMessage,
): ChatMessage[] {
  // Search from the end: it is nearly always the newest message that changes.
  const place = messages.findLastIndex((message) => message.id === messageId);
  const message = messages[place];
  if (!message) return messages;
  const copy = messages.slice();
  copy[place] = change(message);
  return copy;
}

/** The messages that stand before the one with this id; all of them when it is not there. */
export function messagesBefore(messages: ChatMessage[], messageId: string | undefined): ChatMessage[] {
  const place = messages.findIndex((message) => message.id === messageId);
  return place === -1 ? messages : messages.slice(0, place);
}

/** Makes views look for the conversation's output files again. */
export function withChangedOutputs({ outputsRev }: ChatState, id: string): Pick<ChatState, "outputsRev"> {
  return { outputsRev: { ...outputsRev, [id]: (outputsRev[id] ?? 0) + 1 } };
}

type Metadata = Omit<ConversationIndexEntry, "id" | "messageCount">;

/** Changes the same members in the index entry and in the loaded conversation. */
export function withMetadata(
  state: ChatState,
  id: string,
  metadata: Partial<Metadata>,
): Pick<ChatState, "conversations" | "conversationIndex"> {
  const { conversationIndex, conversations } = state;
  const entry = conversationIndex.get(id);
  return {
    conversationIndex: entry
      ? new Map(conversationIndex).set(id, { ...entry, ...metadata })
      : conversationIndex,
    conversations: changeConversation(conversations, id, (conversation) => ({
      ...conversation,
      ...metadata,
    })),
  };
}
