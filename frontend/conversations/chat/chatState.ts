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
  /** Damaged lines of the stored history: what they held is lost. */
  unreadableLines: number;
}

/** By their ids. Each step of a turn copies it for its change, which takes ten times longer with a record. */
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
  /** Raised when a conversation's output files have changed without a new message. */
  outputsRev: Record<string, number>;
  /** The page has one agent status, whatever the number of runs; a conversation's own is its `status`. */
  agentStatus: AgentStatus;
  currentTool: string | null;
  thinkingStartTime: number | null;
  activeAgentNames: string[];
  currentUsage: MessageUsage | null;
}

/** What the actions need of the store. A change that returns the state itself notifies nobody. */
export interface ChatStateAccess {
  getState(): ChatState;
  setState(change: (state: ChatState) => Partial<ChatState>): void;
}

// Only what a change touches gets a new identity. That keeps streaming into thousands of messages cheap, and
// views of the other messages have nothing to render.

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
  // From the end: it is nearly always the newest message that changes.
  const place = messages.findLastIndex((message) => message.id === messageId);
  const message = messages[place];
  if (!message) return messages;
  const copy = messages.slice();
  copy[place] = change(message);
  return copy;
}

/** What remains before the message; everything when it is not there. */
export function messagesBefore(messages: ChatMessage[], messageId: string | undefined): ChatMessage[] {
  const place = messages.findIndex((message) => message.id === messageId);
  return place === -1 ? messages : messages.slice(0, place);
}

/** Has views look for the conversation's output files anew. */
export function withChangedOutputs({ outputsRev }: ChatState, id: string): Pick<ChatState, "outputsRev"> {
  return { outputsRev: { ...outputsRev, [id]: (outputsRev[id] ?? 0) + 1 } };
}

type Metadata = Omit<ConversationIndexEntry, "id" | "messageCount">;

/** Changes what the index entry and the loaded conversation both hold. */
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
