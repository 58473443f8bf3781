import { Failure } from "../../shared/failures/Failure.ts";
import { type MailMessageKey, mailKey } from "../../shared/mail.ts";
import type { AnsweredMessage } from "./imap/ImapMailGateway.ts";
import type { MailingAgent } from "./outbox/MailingAgent.ts";

/** Which mails somebody else has answered while an agent was at them: a colleague, or the user with another program. */
export class AnsweredMarks {
  /** By chat and mail that the chat has seen without an answer: when the user has heard of one. Infinity until then. */
  readonly #heardAt = new Map<string, number>();

  /** The agent has read these. What it knows to be answered, it answers because it is to. */
  see(conversationId: string, mails: readonly (MailMessageKey & { answered?: boolean })[]): void {
    for (const mail of mails) {
      const key = conversationId + mailKey(mail);
      if (!mail.answered) this.#heardAt.set(key, Infinity);
      else if (this.#heardAt.get(key) === Infinity) this.#heardAt.delete(key);
    }
  }

  /**
   * Refuses a second answer, unless the agent knew of the first one, or the user when he gave the order. Without an agent
   * he sends it himself.
   */
  admit({ message, isAnswered }: AnsweredMessage, agent?: MailingAgent): void {
    const { conversationId, orderedAt } = agent ?? { conversationId: "", orderedAt: Date.now() };
    const mail = mailKey(message);
    const heardAt = this.#heardAt.get(conversationId + mail);
    if (isAnswered && heardAt !== undefined && heardAt >= (orderedAt ?? 0)) {
      this.#heardAt.set(conversationId + mail, Date.now());
      throw new Failure("mail.answeredElsewhere");
    }
    this.#heardAt.delete(conversationId + mail);
    // What he has answered in one place he may go on with in another.
    const others = orderedAt ? [...this.#heardAt.keys()].filter((key) => key.endsWith(mail)) : [];
    for (const key of others) this.#heardAt.set(key, Date.now());
  }
}
