import { create } from "zustand";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { reconcileMessages, sanitizeLoadedMessages } from "../messages/loadedMessages.ts";
import { transferActions } from "../share/transferActions.ts";
import { loadMessages } from "../storage/conversationStorage.ts";
import type { ChatState, ChatStateAccess } from "./chatState.ts";
import { conversationActions } from "./conversationActions.ts";
import { historyActions } from "./historyActions.ts";
import { messageActions } from "./messageActions.ts";
import { noPendingInput, pendingInputActions } from "./pendingInput.ts";
import { replacedTurns } from "./replacedTurns.ts";
import { replacementActions } from "./replacementActions.ts";
import { runActions } from "./runActions.ts";
import { streamingActions } from "./streamingActions.ts";

const initialState: ChatState = {
  conversations: {},
  conversationIndex: new Map(),
  indexComplete: false,
  activeConversationId: null,
  historyWindows: {},
  outputsRev: {},
  agentStatus: "idle",
  currentTool: null,
  thinkingStartTime: null,
  activeAgentNames: [],
  currentUsage: null,
  ...noPendingInput,
};

/**
 * The page's conversations, and the only writer of their messages. Its actions also send their changes to the host;
 * `flushConversationWrites` waits until they are stored. Todo lists are in `useTodoProjectionStore`.
 */
export const useChatStore = create<ChatState & ReturnType<typeof chatActions>>()((_set, _get, store) => ({
  ...initialState,
  ...chatActions(store),
}));

function chatActions(store: ChatStateAccess) {
  const history = historyActions(store);
  const streaming = streamingActions(store);
  const replacement = replacementActions(store);
  return {
    ...conversationActions(store, history),
    ...history,
    ...messageActions(store),
    ...streaming,
    ...replacement,
    ...runActions(store, streaming.flushTokenBuffer, replacement),
    ...pendingInputActions(store),
    ...transferActions(store),
  };
}

/** All messages of the conversation, also those that are not loaded. Fails rather than give only a part of them. */
export async function getConversationMessagesForModel(id: string): Promise<ChatMessage[]> {
  const loaded = () => useChatStore.getState().conversations[id]?.messages ?? [];
  const window = useChatStore.getState().historyWindows[id];
  if (window && !window.hasMore) return loaded();
  const stored = sanitizeLoadedMessages(await loadMessages(id));
  const replaced = new Set(replacedTurns.get(id)?.messages.map((message) => message.id));
  return reconcileMessages(
    stored.filter((message) => !replaced.has(message.id)),
    loaded(),
  );
}
