import { memo } from "react";
import type { ChatMessage } from "../../../../shared/conversation.ts";
import { textOf } from "../../../conversations/messages/loadedMessages.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { PresentedAnswer } from "../../answers/PresentedAnswer.tsx";

interface PresentedMessageProps {
  message: ChatMessage;
  /** What of an answer is meant to be read; all of it when absent. */
  shownText?: ((text: string) => string) | undefined;
  /** What the agent does is shown while it does it, with what it says on its way. */
  opensAtWork?: boolean | undefined;
}

export const PresentedMessage = memo(function PresentedMessage({
  message,
  shownText,
  opensAtWork = false,
}: PresentedMessageProps) {
  const { chat: texts } = useTexts(marlunTexts);
  if (message.role === "system") return null;
  const isUser = message.role === "user";
  return (
    <article data-role={message.role}>
      <p className={`mb-2 text-[24px] ${isUser ? "text-accent" : "text-clay"}`}>
        {isUser ? texts.roleUser : texts.roleAssistant}
      </p>
      {isUser ? (
        <p className="wrap-anywhere whitespace-pre-wrap font-semibold text-[32px] leading-snug">
          {textOf(message)}
        </p>
      ) : (
        <PresentedAnswer
          message={message}
          shownText={shownText}
          showsRemarks={opensAtWork}
          opensAtWork={opensAtWork}
        />
      )}
    </article>
  );
});
