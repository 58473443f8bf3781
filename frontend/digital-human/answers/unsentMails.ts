import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import { mailNotices } from "../../conversations/messages/mailNotices.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";

/** A line for each mail that has not left, whatever the answer says of it. */
export function unsentMails({ toolCalls = [] }: ChatAssistantMessage): string[] {
  const { failed, separator } = getTexts(mailTexts).sentByAgent;
  return mailNotices(toolCalls)
    .filter(({ sentMail }) => sentMail.state === "failed")
    .map(({ sentMail }) => format(failed, { recipients: sentMail.recipients.join(separator) }));
}
