import { Failure } from "../../shared/failures/Failure.ts";
import { type MailMessageKey, mailKey } from "../../shared/mail.ts";
import type { AnsweredMessage } from "./imap/ImapMailGateway.ts";
import type { MailingAgent } from "./outbox/MailingAgent.ts";

/** Notices that a mail on which an agent works has been answered by a colleague, or by the user in another program. */
export class AnsweredMarks {
  /**
   * For each mail that a conversation has seen unanswered: when the user learned that it was answered. Infinity until
   * he does.
   */
  readonly #heardAt = new Map<string, number>();

  /** The agent has read these mails. If it knows that one is answered, it may answer it again, on purpose. */
  see(conversationId: string, mails: readonly (MailMessageKey & { answered?: boolean })[]): void {
    for (const mail of mails) {
      const key = conversationId + mailKey(mail);
      if (!mail.answered) this.#heardAt.set(key, Infinity);
      else if (this.#heardAt.get(key) === Infinity) this.#heardAt.delete(key);
    }
  }

  /**
   * Throws if the mail has already been answered, and neither the agent knew that nor the user when he gave the order.
   * Without `agent` the user sends the answer himself, which is always allowed.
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
    // The user has sent or ordered this answer, so he knows of it. If he later orders another one in a different
    // conversation, that is no mistake and must be allowed.
    const others = orderedAt ? [...this.#heardAt.keys()].filter((key) => key.endsWith(mail)) : [];
    for (const key of others) this.#heardAt.set(key, Date.now());
  }
}
