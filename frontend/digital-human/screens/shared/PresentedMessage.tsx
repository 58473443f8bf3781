/*
 * Chooses how one message looks by its role: system messages are left out, user messages become a
 * `Question`, and the rest are drawn as answers.
 */
import { memo } from "react";
import type { ChatMessage } from "../../../../shared/conversation.ts";
import { textOf } from "../../../conversations/messages/loadedMessages.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { PresentedAnswer } from "../../answers/PresentedAnswer.tsx";
import { Question } from "./Question.tsx";
import { Trouble } from "./Trouble.tsx";

interface PresentedMessageProps {
  message: ChatMessage;
  /** Reduces an answer to what is meant to be read. If missing, all of it is shown. */
  shownText?: ((text: string) => string) | undefined;
  /** Shows the agent's steps and remarks while it works. */
  opensAtWork?: boolean | undefined;
}

/**
 * `memo` compares props by identity, so a finished message isn't drawn again while a later one
 * grows, as long as its object and `shownText` stay the same.
 */
export const PresentedMessage = memo(function PresentedMessage({
  message,
  shownText,
  opensAtWork = false,
}: PresentedMessageProps) {
  const { chat: texts } = useTexts(marlunTexts);
  if (message.role === "system") return null;
  if (message.role === "user") return <Question text={textOf(message)} />;
  // The explanation comes below the answer and doesn't replace it, so text written before the end
  // stays readable.
  const reason = message.termination?.explanation;
  return (
    <article data-role="assistant">
      <p className="mb-2 text-[24px] text-clay">{texts.roleAssistant}</p>
      <PresentedAnswer
        message={message}
        shownText={shownText}
        showsRemarks={opensAtWork}
        opensAtWork={opensAtWork}
      />
      {reason && <Trouble reason={reason} />}
    </article>
  );
});
