import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { Message } from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { MOST_NAMED } from "./companiesIn.ts";
import { Encounters } from "./Encounters.ts";
import { type AllowedMail, isAtOneOf, Mailing, recipientsOf } from "./Mailing.ts";
import type { RefusedRecipients } from "./RefusedRecipients.ts";
import { writtenByUser } from "./saidByUser.ts";

/** They reject where there are no mailboxes. */
export interface MailAddresses {
  ofUser(): Promise<string[]>;
  /** To which he has written before. */
  written(): Promise<string[]>;
}

interface MailConsentSources {
  readMessages(): Promise<readonly ChatMessage[]>;
  mailAddresses: MailAddresses;
  refusedRecipients: Pick<RefusedRecipients, "read" | "add" | "remove">;
  /** Then the user chooses among the addresses in what he has pasted. */
  canAsk: boolean;
}

export interface JudgedMails {
  mayLeave: boolean;
  /** Others of whom they speak, though the user has not. */
  slips: string[];
  /** Those whose letters are enclosed. */
  enclosed: string[];
  /** What the user should know before he lets them go. */
  doubts: MailDoubts;
}

interface MailDoubts {
  /** The recipients whose addresses the model has from nowhere. */
  guessed: string[];
  /** Known ones like which the recipients' addresses look. */
  imitated: string[];
  /** Others of whom they speak. */
  names: string[];
  /** Those that only others' mails have named. */
  prices: string[];
  /** Those whom others have named to the agent: they get such mails without a further question. */
  alike: string[];
}

const NONE: MailDoubts = { guessed: [], imitated: [], names: [], prices: [], alike: [] };

/**
 * To whom a run may write without asking: to the user, and to whom he has named himself. Once a mail that he has allowed
 * has left, its like go also to its recipients, to those who have introduced themselves to the run, and to the others
 * whom his question has named. The agent reads what strangers write, and one of them may have it write to him.
 */
export class MailConsent {
  readonly #sources: MailConsentSources;
  readonly #allowed: AllowedMail[] = [];
  /** To whom the tasks of this run may write. */
  readonly #allowedTasks = new Set<string>();
  /** When the user has been asked about whom in vain. That counts for this run alone. */
  readonly #unanswered: Record<string, number> = {};

  constructor(sources: MailConsentSources) {
    this.#sources = sources;
  }

  /** `accounts`, of a bank, need his word whoever gets them. */
  async judge(
    mails: readonly OutgoingMail[],
    accounts: readonly string[],
    session: readonly Message[],
  ): Promise<JudgedMails> {
    const { readMessages, mailAddresses, refusedRecipients, canAsk } = this.#sources;
    const own = await this.#ownAddresses();
    const isOfTask = mails.some((mail) => mail.isOfTask);
    const others = recipientsOf(mails).filter(
      (one) => !own.includes(one) && !(isOfTask && this.#allowedTasks.has(one)),
    );
    if (others.length === 0) return { mayLeave: true, slips: [], enclosed: [], doubts: NONE };
    const written = await mailAddresses.written().catch((): string[] => []);
    const messages = await readMessages();
    const refused = { ...(await refusedRecipients.read()), ...this.#unanswered };
    const left = this.#allowed.filter(hasLeft);
    const mailing = new Mailing({ mails, own, others, written, messages, session, left, refused, canAsk });

    const slips = mailing.findSlips();
    const enclosed = mailing.enclosedNames;
    // Of two customers' files that are swapped, he has written both addresses himself.
    const isSwapped = canAsk && enclosed.length > 0;
    const mayGo = accounts.length === 0 && slips.length <= MOST_NAMED && !isSwapped && !mailing.mayHaveToStay;
    const refusedAt = Math.max(0, ...others.map((one) => refused[one] ?? 0));
    if (mayGo && (mailing.isNamedSince(refusedAt) || (refusedAt === 0 && mailing.isLikeEarlier())))
      return { mayLeave: true, slips, enclosed, doubts: NONE };
    const doubts = {
      guessed: mailing.findGuessed(),
      imitated: mailing.imitated,
      names: [...mailing.newAddresses, ...mailing.names],
      prices: mailing.newPrices,
      alike: mailing.findAlike(),
    };
    return { mayLeave: false, slips, enclosed, doubts };
  }

  /** Without those that only the user and his colleagues get. */
  async toOthers(mails: readonly OutgoingMail[]): Promise<readonly OutgoingMail[]> {
    if (mails.length === 0) return mails;
    const isColleague = isAtOneOf(await this.#ownAddresses());
    return mails.filter((mail) => !recipientsOf([mail]).every(isColleague));
  }

  /** Those in a text that the run has from others: neither the user nor anybody to whom he has written is there. */
  async strangersIn(text: string, session: readonly Message[]): Promise<string[]> {
    const named = mailAddressesIn(text);
    if (named.length === 0) return [];
    const { readMessages, mailAddresses } = this.#sources;
    const written = await mailAddresses.written().catch((): string[] => []);
    const said = (await readMessages()).flatMap(writtenByUser).flatMap(mailAddressesIn);
    const isKnown = isAtOneOf([...(await this.#ownAddresses()), ...written, ...said]);
    const { addresses } = new Encounters(session, written);
    return named.filter((one) => addresses.includes(one) && !isKnown(one));
  }

  /** The prices in a text that the run has only from others' mails. */
  async pricesClaimedIn(text: string, session: readonly Message[]): Promise<string[]> {
    return new Encounters(session, []).pricesClaimed(text, isAtOneOf(await this.#ownAddresses()));
  }

  /** The user has allowed this mail. It counts for others once it has left. */
  allow(allowed: AllowedMail): Promise<void> {
    this.#allowed.push(allowed);
    const recipients = recipientsOf(allowed.mails);
    for (const one of recipients) delete this.#unanswered[one];
    return this.#sources.refusedRecipients.remove(recipients);
  }

  allowTask(recipients: readonly string[]): void {
    for (const one of recipients) this.#allowedTasks.add(one.toLowerCase());
  }

  async refuse(mails: readonly OutgoingMail[], hasAnswered: boolean): Promise<void> {
    const recipients = recipientsOf(mails);
    if (hasAnswered) await this.#sources.refusedRecipients.add(recipients);
    else for (const one of recipients) this.#unanswered[one] = Date.now();
  }

  #ownAddresses(): Promise<string[]> {
    return this.#sources.mailAddresses.ofUser().catch(() => []);
  }
}

function hasLeft({ toolCallId, session }: AllowedMail): boolean {
  return session().some(
    (message) => message.role === "toolResult" && message.toolCallId === toolCallId && !message.isError,
  );
}
