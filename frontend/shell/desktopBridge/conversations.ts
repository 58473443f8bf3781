import * as api from "../../../shared/api/conversations.ts";
import type {
  ConversationContextState,
  ConversationIndex,
  ConversationJournalEvent,
} from "../../../shared/conversation.ts";
import { callRoute } from "../api/localApi.ts";

export const listConversations = () => callRoute(api.listConversations, {});

export const changeConversationIndex = (entries: ConversationIndex["entries"], removed: string[]) =>
  callRoute(api.changeConversationIndex, { entries, removed });

export const readConversationMessagePage = (
  conversationId: string,
  options: { beforeOffset?: number; maxTurns?: number } = {},
) => callRoute(api.readConversationMessagePage, { conversationId, ...options });

export const readAllConversationMessages = (conversationId: string) =>
  callRoute(api.readAllConversationMessages, { conversationId });

export const readConversationContext = (conversationId: string) =>
  callRoute(api.readConversationContext, { conversationId });

export const writeConversationContext = (conversationId: string, context: ConversationContextState) =>
  callRoute(api.writeConversationContext, { conversationId, context });

export const commitConversationEvents = (
  conversationId: string,
  events: ConversationJournalEvent[],
  options?: Parameters<typeof callRoute>[2],
) => callRoute(api.commitConversationEvents, { conversationId, events }, options);

export const removeConversationJournal = (conversationId: string, workspacePath?: string) =>
  callRoute(api.removeConversationJournal, { conversationId, workspacePath });
