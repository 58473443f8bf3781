import type { ConversationIndexEntry } from "../../../shared/conversation.ts";

const INACTIVE_CONVERSATION_HIDE_AFTER_MS = 15 * 24 * 3_600_000;

interface RecentsFilter {
  autoHideInactiveConversations: boolean;
  activeConversationId: string | null;
  now?: number;
}

export function shouldShowConversationInRecents(
  { id, updatedAt }: ConversationIndexEntry,
  { autoHideInactiveConversations, activeConversationId, now = Date.now() }: RecentsFilter,
): boolean {
  if (!autoHideInactiveConversations || id === activeConversationId || !Number.isFinite(updatedAt))
    return true;
  return updatedAt >= now - INACTIVE_CONVERSATION_HIDE_AFTER_MS;
}
