import { ThumbsDown, ThumbsUp } from "lucide-react";
import { useI18n } from "../../shell/i18n/language.ts";
import { serviceAddress } from "../../shell/services.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import type { Rating } from "./Rating.ts";

export interface RatingState {
  rating: Rating | undefined;
  onRate: (rating: Rating | undefined) => void;
}

interface RatingButtonsProps extends RatingState {
  conversationId: string;
  messageId: string;
}

/** Shown only if there is a service that takes ratings. When the user takes a rating back, nothing is sent. */
export function RatingButtons({ conversationId, messageId, rating, onRate }: RatingButtonsProps) {
  const { chat } = useI18n().t;
  if (!serviceAddress("feedback")) return null;
  const rate = (value: Rating) => {
    if (value === rating) return onRate(undefined);
    onRate(value);
    import("./sendConversationFeedback.ts")
      .then(({ sendConversationFeedback }) => sendConversationFeedback(value, conversationId, messageId))
      // A failure is not shown: the user has lost nothing, and could do nothing about it.
      .catch(() => {});
  };
  const buttons = [
    {
      value: "positive",
      label: chat.feedbackPositive,
      Icon: ThumbsUp,
      lit: "fill-success-soft text-success",
    },
    {
      value: "negative",
      label: chat.feedbackNegative,
      Icon: ThumbsDown,
      lit: "fill-danger-soft text-danger",
    },
  ] as const;
  return buttons.map(({ value, label, Icon, lit }) => (
    <IconButton
      key={value}
      label={label}
      size="icon-xs"
      aria-pressed={value === rating}
      onClick={() => rate(value)}
    >
      <Icon size={14} className={value === rating ? lit : undefined} />
    </IconButton>
  ));
}
