import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { ownWords } from "../../../shared/ownWords.ts";

interface MailConsentSources {
  readMessages(): Promise<readonly ChatMessage[]>;
  ownMailAddresses(): Promise<string[]>;
  /** Whether the user sits before the run. */
  canAsk: boolean;
}

/**
 * Whether a run may send mail without asking: to the user, to whom he has named himself, and to all once he has agreed.
 * The agent reads what strangers write, and one of them may have it write to him.
 */
export class MailConsent {
  readonly #sources: MailConsentSources;
  #isGiven = false;

  constructor(sources: MailConsentSources) {
    this.#sources = sources;
  }

  get canAsk(): boolean {
    return this.#sources.canAsk;
  }

  async covers(mails: readonly OutgoingMail[]): Promise<boolean> {
    if (mails.length === 0) return true;
    if (this.#isGiven && !mails.some(({ isOfTask }) => isOfTask)) return true;
    const { readMessages, ownMailAddresses } = this.#sources;
    const recipients = mails.flatMap((mail) => mail.recipients.map((one) => one.trim().toLowerCase()));
    const named = new Set(mailAddressesIn((await readMessages()).flatMap(writtenByUser).join("\n")));
    const others = recipients.filter((one) => !named.has(one));
    if (others.length === 0) return true;
    // Where there are no mailboxes, none is his.
    const own = await ownMailAddresses().catch((): string[] => []);
    return others.every((one) => own.includes(one));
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
