import type { ChatToolCall } from "../../../shared/conversation.ts";
import { format, getLocale, type Locale } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { mailNotices } from "./mailNotices.ts";

/** A line for each mail and chat message that has not left, or may not have, whatever the answer says of it. */
export function unsentLines(calls: readonly ChatToolCall[] = [], locale: Locale = getLocale()): string[] {
  const texts = mailTexts[locale].sentByAgent;
  const lines = mailNotices(calls).flatMap(({ sentMail: { state, recipients } }) => {
    if (state === "sent" || state === "queued") return [];
    return format(texts[state], { recipients: recipients.join(texts.separator) || texts.chatMessage });
  });
  return [...new Set(lines)];
}
