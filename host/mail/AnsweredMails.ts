import { Failure, type FailureValues } from "../../shared/failures/Failure.ts";
import type {
  AnsweredMail,
  MailDeliveryRecord,
  MailMessageSummary,
  MailSendInput,
} from "../../shared/mail.ts";
import { companyDomainsOf } from "../../shared/mailDomains.ts";
import { log } from "../log.ts";
import { KeyedQueues } from "../storage/KeyedQueues.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway, NumberedFolder } from "./imap/ImapMailGateway.ts";
import { wordsOf } from "./imap/wordsOf.ts";
import { shortTime } from "./outbox/shortTime.ts";

const SHOWN_ANSWER_LENGTH = 120;
/** Servers tell in whole seconds when a mail came in. */
const SERVER_TICK_MS = 1000;
const JUST_WRITTEN_MS = 45 * 60_000;

/** How people say that they want no more mails. */
const WANTS_NONE =
  /unsubscribe|\b(?:take|remove) (?:me|us)\b|(?:n['’]t|\bnot|\bstop|\bnever) (?:write|writing|mail|contact|send)|\bno (?:more|further) e?-?mails?|schreiben Sie (?:uns|mir) (?:bitte )?nicht|keine (?:weiteren )?(?:E-?)?Mails|(?:不要|别|勿)再?[^，。！？]{0,4}(?:发|来信|联系)|退订/i;

interface AnsweredMailsContext {
  imap: ImapMailGateway;
  open(folder: Partial<AnsweredMail>): { login: MailLogin } & NumberedFolder;
  /** The folder's lists have changed. */
  onMarked(accountId: string, mailbox: string): void;
}

interface AnswerTerms {
  isAgain: boolean;
  /** What the sender of the answered mail has got last, unless that does not matter. */
  last: MailDeliveryRecord | undefined;
  recipients: string[] | undefined;
}

/** Which mails have had an answer: the server keeps it, for this program and every other. */
export class AnsweredMails {
  readonly #the: AnsweredMailsContext;
  readonly #queues = new KeyedQueues();
  /** Of this run of the program, by the id of the answered mail: the sent folder gets them later. */
  readonly #answers = new Map<string, Pick<MailMessageSummary, "date" | "snippet">>();

  constructor(context: AnsweredMailsContext) {
    this.#the = context;
  }

  /**
   * Gives the ids that an answer names. Rejects where there has been one, unless this is meant as a further one. Models mix
   * up mails, too: then `recipients` are none of those who stand in this one.
   */
  async threadOf(answered: AnsweredMail, { isAgain, last, recipients }: AnswerTerms): Promise<string[]> {
    const { login, ...folder } = this.#the.open(answered);
    const { thread, isAnswered, people, receivedAt } = await this.#the.imap.readAnswered(
      login,
      folder,
      answered.uid,
    );
    if (recipients && !recipients.some((one) => people.includes(one.toLowerCase())))
      throw new Failure("mail.answersOthers", { recipients: recipients.join(", ") });
    if (isAnswered && !isAgain)
      throw new Failure("mail.answered", await this.#answerTo(login, thread.at(-1)));
    // One answer may be for all that he has asked, in several mails.
    if (last && last.sentAt >= receivedAt + SERVER_TICK_MS)
      throw new Failure("mail.writtenSince", { time: shortTime(last.sentAt), subject: last.subject });
    return thread;
  }

  /**
   * Rejects where somebody has answered what this mail may remind him of, or that came back, or has written first:
   * whoever writes to him may not know. Thanks for his refusal are no reason to remind him. Unless it
   * `mayRepeat` what he knows, also where another chat, or an earlier call of this one, has just written it to him.
   */
  async requireSilence(
    recipient: string,
    sent: MailDeliveryRecord[],
    mail: MailSendInput,
    inboxes: string[],
    mayRepeat: boolean,
  ): Promise<void> {
    const [last] = sent;
    const isRepeated = last && isAbout(mail, last.subject);
    const justWritten =
      !mayRepeat && isRepeated && Date.now() - last.sentAt < JUST_WRITTEN_MS ? last : undefined;
    const lastNews = sent.find(({ subject }) => !isReply(subject));
    const opening = isRepeated ? lastNews : last;
    const since = (opening ?? justWritten)?.sentAt;
    const messageIds = sent.flatMap(({ providerMessageId }) => providerMessageId ?? []);
    const isCompany = companyDomainsOf(recipient).length > 0;
    const writer = !last && isCompany ? recipient.slice(recipient.indexOf("@")) : recipient;
    const findReaction = async (after: number | undefined) => {
      const findIn = async (accountId: string) => {
        const { login, mailbox } = this.#the.open({ accountId });
        return this.#the.imap.findReaction(login, mailbox, { messageIds, recipient, since: after, writer });
      };
      const found = await Promise.all([...new Set(inboxes)].map((id) => findIn(id).catch(() => undefined)));
      return found.find((mail) => mail !== undefined);
    };
    let reaction = await findReaction(since);
    // Who wants no more mails has had an answer to that, and still wants none.
    if (!reaction && lastNews && lastNews !== opening) {
      const earlier = await findReaction(lastNews.sentAt);
      if (WANTS_NONE.test(earlier?.snippet ?? "")) reaction = earlier;
    }
    if (reaction) {
      const sender = reaction.from[0]?.address ?? "";
      throw new Failure("mail.hasReacted", { recipient, sender, ...quoted(reaction) });
    }
    if (justWritten) {
      const { subject, sentAt } = justWritten;
      throw new Failure("mail.justWritten", { recipient, subject, time: shortTime(sentAt) });
    }
  }

  /** Two runs may be at the same inbox: the second one sees the first one's mark. */
  inTurn<Result>(answered: AnsweredMail, send: () => Promise<Result>): Promise<Result> {
    const { login, mailbox } = this.#the.open(answered);
    return this.#queues.run(JSON.stringify([login.account.id, mailbox, answered.uid]), send);
  }

  /** The answer has left, so a server that refuses the mark is no failure. */
  async mark(answered: AnsweredMail, messageId: string | undefined, answer: MailSendInput): Promise<void> {
    const snippet = await wordsOf(answer);
    if (messageId) this.#answers.set(messageId, { date: new Date().toISOString(), snippet });
    const { login, ...folder } = this.#the.open(answered);
    await this.#the.imap
      .mark(login, folder, [answered.uid], true, ["\\Seen", "\\Answered"])
      .catch((failure) => log("mail", `An answered mail was not marked: ${failure}`));
    this.#the.onMarked(login.account.id, folder.mailbox);
  }

  /** Nothing where it lies in no sent folder. */
  async #answerTo(login: MailLogin, messageId: string | undefined): Promise<FailureValues> {
    if (!messageId) return {};
    const ofServer = () => this.#the.imap.findAnswer(login, messageId).catch(() => undefined);
    return quoted(this.#answers.get(messageId) ?? (await ofServer()) ?? {});
  }
}

const isReply = (subject: string) => /^\s*(re|回复)\s*[:：]/i.test(subject);

/** Whether it has most words of an earlier subject. */
function isAbout({ subject, text, html }: MailSendInput, earlierSubject: string): boolean {
  // "LP-30" is one, and a lamp is one of the lamps.
  const wordsIn = (words: string) =>
    words
      .toLowerCase()
      .replace(/s\b/g, "")
      .match(/\p{Script=Han}|[[\p{L}\p{N}\-]--\p{Script=Han}]{4,}/gv) ?? [];
  const own = new Set(wordsIn([subject, text, html].join(" ")));
  const earlier = wordsIn(earlierSubject);
  // "Order 4711" and "Order 2026-118" are two matters.
  const numbers = wordsIn(subject).filter((word) => /\d/.test(word));
  const earlierNumbers = earlier.filter((word) => /\d/.test(word));
  if (numbers.length > 0 && earlierNumbers.length > 0 && !earlierNumbers.some((one) => own.has(one)))
    return false;
  return earlier.filter((word) => own.has(word)).length * 2 >= earlier.length;
}

function quoted({ date, snippet = "" }: Pick<MailMessageSummary, "date" | "snippet">): FailureValues {
  const words = snippet.replace(/\s+/g, " ").slice(0, SHOWN_ANSWER_LENGTH);
  return date ? { words: `${shortTime(Date.parse(date))} “${words}”` } : {};
}
