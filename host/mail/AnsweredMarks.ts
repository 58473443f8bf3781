import { Failure } from "../../shared/failures/Failure.ts";
import { type MailMessageKey, mailKey } from "../../shared/mail.ts";
import type { AnsweredMessage } from "./imap/ImapMailGateway.ts";
import type { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import type { MailingAgent } from "./outbox/MailingAgent.ts";

/** What each chat knows of the mails that somebody else has answered: a colleague, or the user with another program. */
export class AnsweredMarks {
  readonly #journal: MailDeliveryJournal;
  /**
   * By chat and mail: when the chat has heard of an answer to a mail that it had first seen without one. Infinity until
   * then, and -Infinity once it has answered the mail itself.
   */
  readonly #heardAt = new Map<string, number>();

  constructor(journal: MailDeliveryJournal) {
    this.#journal = journal;
  }

  /** The agent has read these. */
  see(conversationId: string, mails: readonly (MailMessageKey & { answered?: boolean })[]): void {
    for (const mail of mails) {
      const key = conversationId + mailKey(mail);
      if (!mail.answered) this.#heardAt.set(key, Infinity);
      else if (this.#heardAt.get(key) === Infinity) this.#heardAt.set(key, Date.now());
    }
  }

  /** Refuses a second answer, unless the user knew of the first one when he gave the order. */
  admit(
    { conversationId, orderedAt }: MailingAgent,
    { message, isAnswered, receivedAt }: AnsweredMessage,
    recipients: readonly string[],
  ): void {
    const key = conversationId + mailKey(message);
    const heardAt = this.#heardAt.get(key);
    // A task has no order of today. It may remind people every week, in answer to the same mail.
    const isOurs = () =>
      recipients.some((one) =>
        this.#journal.findByRecipient(one, 1).some(({ sentAt }) => sentAt > receivedAt),
      );
    const isWanted = (heardAt ?? 0) < (orderedAt ?? 0) || (heardAt === undefined && isOurs());
    if (isAnswered && !isWanted) {
      this.#heardAt.set(key, Date.now());
      throw new Failure("mail.answeredElsewhere");
    }
    this.#heardAt.set(key, -Infinity);
  }
}
