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

/** What the user's mailboxes tell about people. All methods reject in headless mode, where mail is not available. */
export interface Mailboxes {
  ownAddresses(): Promise<string[]>;
  /** Those of `addresses` to whom no mail was ever sent, as far as a search of a few seconds can tell. */
  neverWritten(addresses: readonly string[]): Promise<string[]>;
  /** The people in the head of a received mail. `mail` identifies it in the same way as in the mail tools. */
  peopleIn(mail: unknown): Promise<string[]>;
  /** The text of a mail as its reader will see it. */
  wordsOf(mail: Pick<OutgoingMail, "text" | "html">): Promise<string>;
}

export interface NewPeopleSources {
  rights: RunRights;
  readMessages(): Promise<readonly ChatMessage[]>;
  mailboxes: Mailboxes;
  /**
   * What the user has allowed in this chat: single addresses, and groups that may see each other's. If a mail fails, it
   * can be sent again without another question.
   */
  allowedPeople: Set<string>;
}

/**
 * Finds the recipients of a mail to whom the user has never written, and whom he has not named in this chat. The agent
 * reads texts from strangers, and one of them could try to make it write to him.
 */
export class NewPeople {
  readonly #sources: NewPeopleSources;

  constructor(sources: NewPeopleSources) {
    this.#sources = sources;
  }

  /** To be called when the user has been shown these addresses and has agreed. */
  allow(addresses: readonly string[]): void {
    for (const one of addresses) this.#sources.allowedPeople.add(one);
    // `WHOM_IT_FINDS` stands for the people that a scheduled task will find. This permission is not kept, because the
    // user must be asked again for each task.
    this.#sources.allowedPeople.delete(WHOM_IT_FINDS);
  }

  async among(mail: OutgoingMail): Promise<string[]> {
    const { rights, mailboxes, allowedPeople } = this.#sources;
    const said = await this.#said();
    // What the user has allowed only holds for his own runs, since other people may write in the same chat.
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
   * Whether an outreach campaign has run in this chat, even if the user has since stopped it and gone on by himself. A
   * campaign writes only to people who have never had a mail. So in its chat, the user is also asked about people who
   * had mails before, unless one of these came from this chat.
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

  /**
   * Whether the mail would show people from different companies each other's addresses. That is no problem if all of
   * them are already in the mail that it answers.
   */
  async isShared(mail: OutgoingMail): Promise<boolean> {
    const visible = normalized(mail.visible ?? []);
    const own = (await this.#own()).map(companyOf);
    const companies = new Set(visible.map(companyOf).filter((company) => !own.includes(company)));
    if (companies.size < 2 || this.#sources.allowedPeople.has(visible.join())) return false;
    const answered = await this.#peopleOf(mail);
    return !visible.every((one) => answered.includes(one) || own.includes(companyOf(one)));
  }

  /** To be called when the user has agreed that these recipients see each other's addresses. */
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

/**
 * The parts of a message in which the user quotes another message, a mail or a document. The program puts an empty line
 * after each of them, and none inside.
 */
const CITED = /【引用(?:消息|邮件|知识库文档|知识库目录)】[\s\S]*?(?=\n\n|$)/g;

const companyOf = (address: string) => companyDomainsOf(address)[0] ?? address;

/** Only what the user has written himself. An address in a text that he quotes is not one that he has named. */
function writtenByUser(message: ChatMessage): string {
  if (message.role !== "user" || !rightsOf(originOf(message)).speaksForUser) return "";
  // Leave out the names of attached files: somebody else may have chosen them, and put an address into one.
  const { text } = splitAttachmentMarkers(ownWords(textIn(message)));
  return text.replace(CITED, " ");
}
