import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { Message } from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { isListOfAddresses, mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { companiesIn, companyOf, MOST_NAMED } from "./companiesIn.ts";
import { imitatedBy } from "./imitatedBy.ts";
import { saidByUser, writtenByUser } from "./saidByUser.ts";
import { textsIn } from "./textsIn.ts";

/** They reject where there are no mailboxes. */
export interface MailAddresses {
  ofUser(): Promise<string[]>;
  /** To which he has written before. */
  written(): Promise<string[]>;
}

interface MailConsentSources {
  readMessages(): Promise<readonly ChatMessage[]>;
  mailAddresses: MailAddresses;
  /** Then the user chooses among the addresses in a letter that he has pasted. */
  canAsk: boolean;
}

interface AllowedMail {
  toolCallId: string;
  mails: readonly OutgoingMail[];
  session: SessionMessages;
}

interface Told {
  /** Of a bank, which the user has not written. */
  accounts: readonly string[];
  companies: readonly string[];
}

type SessionMessages = () => readonly Message[];

/**
 * To whom a run may write without asking: to the user, and to whom he has named himself. Once a mail that he has allowed
 * has left, its like go also to its recipients and to all whose address the run has come across, but to none that the
 * model has made up, or that looks like another's. The agent reads what strangers write, and one of them may have it
 * write to him.
 */
export class MailConsent {
  readonly #sources: MailConsentSources;
  readonly #allowed: AllowedMail[] = [];
  /** To whom the tasks of this run may write. */
  readonly #allowedTasks = new Set<string>();
  /** Who stood in a mail that the user has not let go. */
  readonly #refused = new Set<string>();

  constructor(sources: MailConsentSources) {
    this.#sources = sources;
  }

  /** What they tell of others may need his word, whoever gets it. */
  async covers(mails: readonly OutgoingMail[], { accounts, companies }: Told): Promise<boolean> {
    const isOfTask = mails.some((mail) => mail.isOfTask);
    const recipients = recipientsOf(mails).filter((one) => !isOfTask || !this.#allowedTasks.has(one));
    if (recipients.length === 0) return true;
    const own = await this.#sources.mailAddresses.ofUser().catch((): string[] => []);
    const others = recipients.filter((one) => !own.includes(one));
    if (others.length === 0) return true;
    const partners = [...own, ...others].map(companyOf);
    const isList = companies.filter((one) => !partners.includes(one)).length > MOST_NAMED;
    if (accounts.length > 0 || isList || others.some((one) => this.#refused.has(one))) return false;
    const messages = await this.#sources.readMessages();
    const naming = messages.filter((one) => one.role === "user" && rightsOf(originOf(one)).mailsNamed);
    const named = naming.flatMap(saidByUser).flatMap((text) => {
      const addresses = mailAddressesIn(text).filter((one) => !own.includes(one));
      const isClear = isListOfAddresses(text) || addresses.every((address) => others.includes(address));
      return isClear || !this.#sources.canAsk ? addresses : [];
    });
    if (others.every((one) => named.includes(one))) return true;
    const left = this.#allowed.filter(hasLeft);
    const leftMails = left.flatMap((one) => one.mails);
    if (!mails.every((mail) => isLike(mail, leftMails))) return false;
    const known = new Set([
      ...messages.flatMap(writtenByUser).flatMap(mailAddressesIn),
      ...recipientsOf(leftMails),
      ...left.flatMap(({ session }) => addressesFound(session())),
    ]);
    // A customer's answer must not give away the others.
    const met = [...known].map(companyOf);
    const told = ({ text = "" }: OutgoingMail) => [...mailAddressesIn(text), ...companiesIn(text, met)];
    const toldBefore = new Set([...own, ...others, ...partners, ...leftMails.flatMap(told)]);
    if (mails.flatMap(told).some((one) => !toldBefore.has(one))) return false;
    return others.every((one) => known.has(one)) && (await this.imitatedBy(mails, known)).length === 0;
  }

  /** Whose addresses those of the recipients look like to whose company the user has never written. */
  async imitatedBy(mails: readonly OutgoingMail[], known: Iterable<string> = []): Promise<string[]> {
    const written = await this.#sources.mailAddresses.written().catch((): string[] => []);
    const placeOf = (address: string) => companyDomainsOf(address)[0] ?? address;
    const places = new Set(written.map(placeOf));
    const strangers = recipientsOf(mails).filter((one) => !places.has(placeOf(one)));
    return strangers.flatMap((one) => imitatedBy(one, [...known, ...written]) ?? []);
  }

  /** The user has allowed this mail. It counts for others once it has left. */
  allow(toolCallId: string, mails: readonly OutgoingMail[], session: SessionMessages): void {
    this.#allowed.push({ toolCallId, mails, session });
    for (const one of recipientsOf(mails)) this.#refused.delete(one);
  }

  allowTask(recipients: readonly string[]): void {
    for (const one of recipients) this.#allowedTasks.add(one.toLowerCase());
  }

  refuse(mails: readonly OutgoingMail[]): void {
    for (const one of recipientsOf(mails)) this.#refused.add(one);
  }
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

/** Those that the model has read before it wrote them. */
function addressesFound(messages: readonly Message[]): string[] {
  const found = new Map<string, boolean>();
  for (const { role, content } of messages) {
    for (const address of mailAddressesIn(textsIn(content))) {
      if (!found.has(address)) found.set(address, role !== "assistant");
    }
  }
  return [...found].flatMap(([address, isFound]) => (isFound ? address : []));
}
