import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { Message } from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { isListOfAddresses, mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { MOST_NAMED } from "./companiesIn.ts";
import { Encounters, ownerOf } from "./Encounters.ts";
import { imitatedBy } from "./imitatedBy.ts";
import type { RefusedRecipients } from "./RefusedRecipients.ts";
import { saidByUser, writtenByUser } from "./saidByUser.ts";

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
  /** Then the user chooses among the addresses in a letter that he has pasted. */
  canAsk: boolean;
}

interface AllowedMail {
  toolCallId: string;
  mails: readonly OutgoingMail[];
  /** Who may get such mails, too, as the question has said. */
  alike: readonly string[];
  session: SessionMessages;
}

export interface JudgedMails {
  mayLeave: boolean;
  /** Others of whom they speak, though the user has not. */
  slips: string[];
  /** What the user should know before he lets them go. */
  doubts: MailDoubts;
}

interface MailDoubts {
  /** The recipients' addresses look like theirs, to whom he has written. */
  imitated: string[];
  /** Others of whom they speak. */
  names: string[];
  /** Those whom others have named to the agent: they get such mails without a further question. */
  alike: string[];
}

const NONE: MailDoubts = { imitated: [], names: [], alike: [] };

type SessionMessages = () => readonly Message[];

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
    const { readMessages, mailAddresses, refusedRecipients } = this.#sources;
    const own = await mailAddresses.ofUser().catch((): string[] => []);
    const isOfTask = mails.some((mail) => mail.isOfTask);
    const others = recipientsOf(mails).filter(
      (one) => !own.includes(one) && !(isOfTask && this.#allowedTasks.has(one)),
    );
    if (others.length === 0) return { mayLeave: true, slips: [], doubts: NONE };
    const people = [...own, ...others];
    const written = await mailAddresses.written().catch((): string[] => []);
    const met = new Encounters(session, written);
    const left = this.#allowed.filter(hasLeft);
    const leftMails = left.flatMap((one) => one.mails);
    const names = mails.flatMap((mail) => met.namedBy(mail, people, leftMails));

    const messages = await readMessages();
    const said = messages.flatMap(saidByUser).join("\n").toLowerCase();
    const slips = names.filter((one) => !said.includes(one.toLowerCase()));
    const mayGo = accounts.length === 0 && slips.length <= MOST_NAMED;
    const refused = { ...(await refusedRecipients.read()), ...this.#unanswered };
    const refusedAt = Math.max(0, ...others.map((one) => refused[one] ?? 0));
    const saidSince = messages.filter(({ timestamp = 0 }) => timestamp >= refusedAt);
    if (mayGo && this.#areNamed(others, own, saidSince)) return { mayLeave: true, slips, doubts: NONE };

    // He has let them have mails of their own, and nobody a copy of each.
    const isForOne = new Set(others.map(ownerOf)).size === 1;
    const shown = [
      ...messages.flatMap(writtenByUser).flatMap(mailAddressesIn),
      ...recipientsOf(leftMails),
      ...(isForOne ? left.flatMap(({ alike }) => alike) : []),
    ];
    const isKnown = (one: string) => shown.includes(one) || met.hasIntroducedHimself(one);
    const told = [...people, ...leftMails.flatMap(addressesTold)];
    const addresses = mails.flatMap(addressesTold).filter((one) => !told.includes(one));
    const isLikeOthers =
      mails.every((mail) => isLike(mail, leftMails)) &&
      others.every(isKnown) &&
      names.length + addresses.length === 0 &&
      imitatedAmong([...met.addresses, ...written], others, written).length === 0;

    const isNew = (one: string) => !isKnown(one) && !people.includes(one) && !refused[one];
    const chosen = met.chosen.filter(isNew);
    // After two lists he is spared a third: a mail to all his customers goes out in many calls.
    const alike = chosen.length > 0 && left.length < 2 ? chosen : met.addresses.filter(isNew);
    const imitated = imitatedAmong(written, others, written);
    const doubts = { imitated, names: [...addresses, ...names], alike };
    return { mayLeave: mayGo && refusedAt === 0 && isLikeOthers, slips, doubts };
  }

  /** Whether the user has written these addresses himself, and meant all of them. */
  #areNamed(others: string[], own: string[], messages: readonly ChatMessage[]): boolean {
    const naming = messages.filter((one) => one.role === "user" && rightsOf(originOf(one)).mailsNamed);
    const named = naming.flatMap(saidByUser).flatMap((text) => {
      const addresses = mailAddressesIn(text).filter((one) => !own.includes(one));
      const isClear = isListOfAddresses(text) || addresses.every((address) => others.includes(address));
      return isClear || !this.#sources.canAsk ? addresses : [];
    });
    return others.every((one) => named.includes(one));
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
}

const addressesTold = ({ text = "" }: OutgoingMail): string[] => mailAddressesIn(text);

const placeOf = (address: string): string => companyDomainsOf(address)[0] ?? address;

/** Who writes from a company to which the user has written is a colleague there. */
function imitatedAmong(addresses: string[], recipients: string[], written: string[]): string[] {
  const places = new Set(written.map(placeOf));
  const strangers = recipients.filter((one) => !places.has(placeOf(one)));
  return strangers.flatMap((one) => imitatedBy(one, addresses) ?? []);
}

/** Who lets a customer have his answer has not let anybody have the customer list. */
function isLike(
  { isAnswer, isOfTask, attachments }: OutgoingMail,
  allowed: readonly OutgoingMail[],
): boolean {
  const alike = allowed.filter((mail) => mail.isAnswer === isAnswer);
  if (isOfTask || alike.length === 0) return false;
  const files = new Set(alike.map((mail) => mail.attachments.join("\n")));
  // From the second on he knows that each gets files of its own.
  return attachments.length === 0 || files.size > 1 || files.has(attachments.join("\n"));
}

function recipientsOf(mails: readonly OutgoingMail[]): string[] {
  return mails.flatMap((mail) => mail.recipients.map((one) => one.trim().toLowerCase()));
}

function hasLeft({ toolCallId, session }: AllowedMail): boolean {
  return session().some(
    (message) => message.role === "toolResult" && message.toolCallId === toolCallId && !message.isError,
  );
}
