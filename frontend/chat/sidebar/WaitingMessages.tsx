import { useCallback, useSyncExternalStore } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";

/** How many messages stand still until the user opens their conversation. */
export function useWaitingMessages(conversationId: string): number {
  const isOpen = useChatStore(({ activeConversationId }) => activeConversationId === conversationId);
  const count = useSyncExternalStore(
    queuedChatMessages.subscribe,
    useCallback(() => queuedChatMessages.peek(conversationId).length, [conversationId]),
  );
  return isOpen ? 0 : count;
}

export function WaitingMessages({ count }: { count: number }) {
  const { t, format } = useI18n();
  const { messagesWaiting, messagesWaitingTitle } = t.shellExtras.sidebar;
  return (
    <span title={messagesWaitingTitle} className="text-warning">
      {format(messagesWaiting, { count })}
    </span>
  );
}
