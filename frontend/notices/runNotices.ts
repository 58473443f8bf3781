import { NOTIFICATION_CLICKED_EVENT, type NotificationClickedEvent } from "../../shared/api/notifications.ts";
import { openConversation } from "../chat/openConversation.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { confirmAsked } from "../run/confirmations/pendingConfirmations.ts";
import { turnCompleted } from "../run/pageEvents.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { displayTitle } from "../shell/conversationEntries.ts";
import { sendNotification } from "../shell/desktopBridge/notifications.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { noticePipeline } from "../shell/notices/NoticePipeline.ts";

/**
 * Notifies the user of finished turns while the window is minimised, and of questions while it does not have the focus.
 * A click opens the conversation.
 */
export function announceRuns(): Stop {
  const stops = [
    turnCompleted.on(({ conversationId, hasFailed }) => {
      const { taskComplete, agentError } = getI18n().runtime.notices;
      const options = { onlyWhenMinimized: true, conversationId };
      sendNotification(hasFailed ? agentError : taskComplete, titleOf(conversationId), options).catch(
        () => {},
      );
    }),
    confirmAsked.on(({ confirmId, conversationId }) => {
      // In a window that has the focus, the question's dialog is seen anyway.
      if (document.hasFocus()) return;
      noticePipeline.publish({
        type: "permission_request",
        source: "agent",
        payload: { conversationId, conversationTitle: titleOf(conversationId) },
        dedupKey: confirmId,
      });
    }),
    realtimeClient.on<NotificationClickedEvent>(NOTIFICATION_CLICKED_EVENT, ({ conversationId }) =>
      openConversation(conversationId),
    ),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

function titleOf(conversationId: string): string {
  const entry = useChatStore.getState().conversationIndex.get(conversationId);
  return entry ? displayTitle(entry) : "";
}
