/*
 * Hands each title event from the realtime client to the chat store, where a missing title arrives
 * as an empty string.
 */
import { CONVERSATION_TITLE_EVENT, type ConversationTitleEvent } from "../../../shared/api/conversations.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import { useChatStore } from "../chat/chatStore.ts";

export function installConversationTitleListener(): () => void {
  return realtimeClient.on<ConversationTitleEvent>(CONVERSATION_TITLE_EVENT, ({ conversationId, title }) =>
    useChatStore.getState().applyGeneratedTitle(conversationId, title ?? ""),
  );
}
