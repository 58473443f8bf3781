import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { contributionsTo } from "../../shell/features/places.ts";

/** The cards that an answer's tool calls have asked for, each drawn by the feature that knows its type. */
export function NoticeCards({
  conversationId,
  message,
}: {
  conversationId: string;
  message: ChatAssistantMessage;
}) {
  return message.toolCalls?.map(({ id, noticeCard: card, noticeCardAction: settledAction }) => {
    const load =
      card && contributionsTo("cards").find((cards) => Object.hasOwn(cards, card.type))?.[card.type];
    if (!card || !load) return null;
    const props = { conversationId, messageId: message.id, toolCallId: id, card, settledAction };
    return <FeatureView key={`notice-${id}`} load={load} props={props} quiet />;
  });
}
