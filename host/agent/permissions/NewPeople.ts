import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { ownWords } from "../../../shared/ownWords.ts";
import { WHOM_IT_FINDS } from "../../../shared/runEvents.ts";
import { originOf, type RunRights, rightsOf } from "../../../shared/runRights.ts";
import { textIn } from "../textIn.ts";

/** What the user's mailboxes know. All reject where there are none. */
export interface Mailboxes {
  ownAddresses(): Promise<string[]>;
  /** Those of `addresses` to whom no mail has left yet, as far as that can be found out in a few seconds. */
  neverWritten(addresses: readonly string[]): Promise<string[]>;
  /** Who stands in the head of a received mail. `mail` names it as the tools do. */
  peopleIn(mail: unknown): Promise<string[]>;
  /** What the reader of a mail sees. */
  wordsOf(mail: Pick<OutgoingMail, "text" | "html">): Promise<string>;
}

export interface NewPeopleSources {
  rights: RunRights;
  readMessages(): Promise<readonly ChatMessage[]>;
  mailboxes: Mailboxes;
  /** Those of the questions that the user has said yes to in this chat. A mail that failed is tried again without one. */
  allowedPeople: Set<string>;
}

/**
 * Finds out whom the run would write to in the user's name without his having written to them before, or named them in
 * this chat. The agent reads what strangers write, and one of them may have it write to him.
 */
export class NewPeople {
  readonly #sources: NewPeopleSources;

  constructor(sources: NewPeopleSources) {
    this.#sources = sources;
  }

  /** The user has been shown these, and agreed. */
  allow(addresses: readonly string[]): void {
    for (const one of addresses) this.#sources.allowedPeople.add(one);
    // Whom a task finds is another question for each task.
    this.#sources.allowedPeople.delete(WHOM_IT_FINDS);
  }

  async among(mail: OutgoingMail): Promise<string[]> {
    const { rights, mailboxes, allowedPeople } = this.#sources;
    const said = await this.#said();
    // In the same chat others may speak, too.
    const allowed = rights.mailsCorrespondents ? [...allowedPeople] : [];
    const known = [...allowed, ...(await this.#own()), ...mailAddressesIn(said)];
    const others = normalized(mail.recipients).filter((one) => !known.includes(one));
    if (others.length === 0) return [];
    if (rights.mailsFound && mail.attachments.every((file) => said.includes(baseName(file)))) return [];
    const answered = rights.answersMails ? await this.#peopleOf(mail) : [];
    const unanswered = others.filter((one) => !answered.includes(one));
    if (!rights.mailsCorrespondents || unanswered.length === 0) return unanswered;
    if (!mail.answers && (await this.isOutreach())) {
      const written = await this.#writtenHere();
      return unanswered.filter((one) => !written.includes(one));
    }
    return mailboxes.neverWritten(unanswered).catch(() => unanswered);
  }

  /**
   * Whether the chat has an outreach, which writes to nobody who has had a mail before. The user may have stopped it and
   * gone on with it himself: there "has had a mail" lets only those pass who have had it from this chat.
   */
  async isOutreach(): Promise<boolean> {
    const messages = await this.#sources.readMessages();
    return messages.some((message) => message.role === "user" && originOf(message)?.kind === "campaign");
  }

  async #writtenHere(): Promise<string[]> {
    const messages = await this.#sources.readMessages();
    const calls = messages.flatMap((message) => (message.role === "assistant" && message.toolCalls) || []);
    const mails = calls.flatMap(({ noticeCard }) =>
      noticeCard?.type === "sent-mail" && noticeCard.sentMail.state !== "failed" ? noticeCard.sentMail : [],
    );
    return normalized(mails.flatMap(({ recipients }) => recipients));
  }

  /** Whether people of several companies would see each other's addresses, and don't do so already. */
  async isShared(mail: OutgoingMail): Promise<boolean> {
    const visible = normalized(mail.visible ?? []);
    const own = (await this.#own()).map(companyOf);
    const companies = new Set(visible.map(companyOf).filter((company) => !own.includes(company)));
    if (companies.size < 2 || this.#sources.allowedPeople.has(visible.join())) return false;
    const answered = await this.#peopleOf(mail);
    return !visible.every((one) => answered.includes(one) || own.includes(companyOf(one)));
  }

  /** The user has seen that these would read each other's addresses. */
  allowShared({ visible = [] }: OutgoingMail): void {
    this.#sources.allowedPeople.add(normalized(visible).join());
  }

  #own(): Promise<string[]> {
    return this.#sources.mailboxes.ownAddresses().catch(() => []);
  }

  async #peopleOf({ answers }: OutgoingMail): Promise<string[]> {
    return answers ? this.#sources.mailboxes.peopleIn(answers).catch(() => []) : [];
  }

  async #said(): Promise<string> {
    return (await this.#sources.readMessages()).map(writtenByUser).join("\n");
  }
}

const normalized = (addresses: readonly string[]) => addresses.map((one) => one.trim().toLowerCase());

/** What a message cites, answers or forwards. The program ends each with an empty line, and leaves none inside. */
const CITED = /【引用(?:消息|邮件|知识库文档|知识库目录)】[\s\S]*?(?=\n\n|$)/g;

const companyOf = (address: string) => companyDomainsOf(address)[0] ?? address;

/** Without what others have written and he cites: their addresses are none that he has written. */
function writtenByUser(message: ChatMessage): string {
  if (message.role !== "user" || !rightsOf(originOf(message)).speaksForUser) return "";
  // A file that somebody has sent him may be called anything.
  const { text } = splitAttachmentMarkers(ownWords(textIn(message)));
  return text.replace(CITED, " ");
}
