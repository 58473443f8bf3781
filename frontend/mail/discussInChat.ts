import { firstName, type MailMessageSummary } from "../../shared/mail.ts";
import { navigateToChatWithMailRef } from "../chat/openConversation.ts";

/** Opens a new conversation that cites the message. */
export function discussInChat({ accountId, mailbox, uid, subject, from, date }: MailMessageSummary): void {
  navigateToChatWithMailRef({ accountId, mailbox, uid, subject, from: firstName(from), date });
}
