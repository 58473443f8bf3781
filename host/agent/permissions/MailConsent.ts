import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { ownWords } from "../../../shared/ownWords.ts";

/**
 * Whether a run may send mail without asking: to whom the user has named himself, and to all once he has agreed. The
 * agent reads what strangers write, and one of them may have it write to him.
 */
export class MailConsent {
  readonly #readMessages: () => Promise<readonly ChatMessage[]>;
  /** Whether the user sits before the run. */
  readonly canAsk: boolean;
  #isGiven = false;

  constructor(readMessages: () => Promise<readonly ChatMessage[]>, canAsk: boolean) {
    this.#readMessages = readMessages;
    this.canAsk = canAsk;
  }

  async covers(mails: readonly OutgoingMail[]): Promise<boolean> {
    if (mails.length === 0) return true;
    if (this.#isGiven && !mails.some(({ isOfTask }) => isOfTask)) return true;
    const named = new Set(mailAddressesIn((await this.#readMessages()).flatMap(writtenByUser).join("\n")));
    return mails.flatMap(({ recipients }) => recipients).every((one) => named.has(one.trim().toLowerCase()));
  }

  /** For the rest of the run, and not for the tasks that it makes. */
  give(): void {
    this.#isGiven = true;
  }
}

/** Without what the program has put before his words: the senders of the mails that he cites are no such address. */
function writtenByUser(message: ChatMessage): string[] {
  if (message.role !== "user" || message.isFromOthers) return [];
  const { content } = message;
  const text =
    typeof content === "string"
      ? content
      : content.flatMap((block) => (block.type === "text" && block.text) || []).join("\n");
  return ownWords(text)
    .split("\n\n")
    .filter((paragraph) => !paragraph.startsWith("【引用"));
}
