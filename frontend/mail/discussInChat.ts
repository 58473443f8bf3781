import { firstName, type MailMessageSummary } from "../../shared/mail.ts";
import { navigateToChatWithMailRef } from "../chat/openConversation.ts";

/** Opens a new conversation that refers to this mail. */
export function discussInChat(message: MailMessageSummary): void {
  const { accountId, mailbox, uid, uidValidity, subject, from, date } = message;
  navigateToChatWithMailRef({ accountId, mailbox, uid, uidValidity, subject, from: firstName(from), date });
}
