import type { ChatAssistantMessage, ChatMessage } from "../../../shared/conversation.ts";
import { type ChatStateAccess, changeConversation, changeMessage } from "./chatState.ts";
import { storeMessage } from "./replacedTurns.ts";

/** Changes single messages. A message or conversation that is not loaded is left alone. */
export function messageEditor({ getState, setState }: ChatStateAccess) {
  const edit = (
    conversationId: string,
    messageId: string,
    change: (message: ChatMessage) => ChatMessage,
  ): void =>
    setState((state) => ({
      conversations: changeConversation(state.conversations, conversationId, (conversation) => ({
        ...conversation,
        messages: changeMessage(conversation.messages, messageId, change),
      })),
    }));

  return {
    edit,

    editAnswer(
      conversationId: string,
      messageId: string,
      change: (message: ChatAssistantMessage) => ChatAssistantMessage,
    ): void {
      edit(conversationId, messageId, onAnswer(change));
    },

    save(conversationId: string, messageId: string): void {
      const messages = getState().conversations[conversationId]?.messages;
      const message = messages?.findLast((candidate) => candidate.id === messageId);
      if (message) storeMessage(conversationId, message);
    },
  };
}

/** Applies a change to assistant messages alone. */
export function onAnswer(change: (message: ChatAssistantMessage) => ChatAssistantMessage) {
  return (message: ChatMessage): ChatMessage => (message.role === "assistant" ? change(message) : message);
}
