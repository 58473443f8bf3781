import type { ChatToolCall } from "../../../shared/conversation.ts";
import { format, getLocale, type Locale } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { mailNotices } from "./mailNotices.ts";

/** A line for each mail and chat message that has not left, whatever the answer says of it. */
export function unsentLines(calls: readonly ChatToolCall[] = [], locale: Locale = getLocale()): string[] {
  const { failed, separator, chatMessage } = mailTexts[locale].sentByAgent;
  const lines = mailNotices(calls)
    .filter(({ sentMail }) => sentMail.state === "failed")
    .map(({ sentMail }) =>
      format(failed, { recipients: sentMail.recipients.join(separator) || chatMessage }),
    );
  return [...new Set(lines)];
}
