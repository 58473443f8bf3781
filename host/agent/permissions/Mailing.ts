import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { Message } from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { companyWordsOf, SHORTEST_NAME, spellingsOf } from "./companiesIn.ts";
import { Encounters, ownerOf } from "./Encounters.ts";
import { findImitations } from "./findImitations.ts";
import { hasPrice } from "./pricesIn.ts";
import { wishesIn } from "./saidByUser.ts";

/** By the user. */
export interface AllowedMail {
  toolCallId: string;
  mails: readonly OutgoingMail[];
  /** Who may get such mails, too, as the question has said. */
  alike: readonly string[];
  session: () => readonly Message[];
}

interface Circumstances {
  mails: readonly OutgoingMail[];
  /** The user's addresses. */
  own: string[];
  /** The recipients beside him. */
  others: string[];
  /** To whom he has written before. */
  written: string[];
  /** The conversation's. */
  messages: readonly ChatMessage[];
  session: readonly Message[];
  /** What he has allowed before, and has left. */
  left: readonly AllowedMail[];
  /** Whom he has kept from a mail, and when. */
  refused: Readonly<Record<string, number>>;
  canAsk: boolean;
}

/** How users say that a mail is to stay. */
const STAYS =
  /(?:不要?|别|勿|不用|先不)[^，。！？\n忘]{0,6}[发寄](?!货)|只[^，。！？\n]{0,6}草稿|(?:n['’]t|\bnot|\bnever|\bwithout)(?! forget)(?: \w+){0,2} send|\b(?:only|just)(?: a)? draft|\bnicht(?: \w+){0,2} (?:ab|ver)?(?:send|schick)/i;
const EXCEPT = /除了|除外|跳过|\b(?:except|but not|skip|leave out|außer)\b/i;

/** The mails of one call, beside what the run has read and sent before. */
export class Mailing {
  /** Of whom they speak beside their recipients. */
  readonly names: string[];
  /** Those in their texts that these recipients have not been told before. */
  readonly newAddresses: string[];
  /** Those in their texts that only others' mails have named, and the user has not let these recipients have before. */
  readonly newPrices: string[];
  /** Those whose letters are enclosed. */
  readonly enclosedNames: string[];
  readonly #is: Circumstances;
  readonly #met: Encounters;
  readonly #leftMails: OutgoingMail[];
  readonly #people: string[];
  /** To whom the user has seen that mails like these go. */
  readonly #shown: string[];
  /** In which he has left somebody out. */
  readonly #exceptions: string;

  constructor(circumstances: Circumstances) {
    const { mails, own, others, written, messages, session, left, canAsk } = circumstances;
    this.#is = circumstances;
    this.#met = new Encounters(session, written);
    this.#leftMails = left.flatMap((one) => one.mails);
    this.#people = [...own, ...others];
    const known = [...this.#people, ...this.#met.namedOnlyBy(others)];
    const named = mails.map((mail) => this.#met.namedBy(mail, others, known, this.#leftMails));
    this.names = named.flatMap(({ all }) => all);
    this.enclosedNames = named.flatMap(({ enclosed }) => enclosed);
    const told = [...known, ...this.#leftMails.flatMap(addressesTold)];
    this.newAddresses = mails.flatMap(addressesTold).filter((one) => !told.includes(one));
    const toThem = this.#leftMails.filter((mail) => recipientsOf([mail]).some((one) => others.includes(one)));
    this.newPrices = mails
      .flatMap(({ text = "" }) => this.#met.pricesClaimed(text, isAtOneOf(own)))
      .filter((price) => !toThem.some(({ text = "" }) => hasPrice(text, price)));
    // He has let them have mails of their own, and nobody a copy of each.
    const isForOne = new Set(others.map(ownerOf)).size === 1;
    const wishes = wishesIn(messages, canAsk);
    const sentences = wishes.flatMap(spellingsOf).flatMap((text) => text.split(/[。！？\n]|[.!?]\s/));
    this.#exceptions = sentences
      .filter((one) => STAYS.test(one) || EXCEPT.test(one))
      .join("\n")
      .toLowerCase();
    this.#shown = [
      ...wishes.flatMap(mailAddressesIn),
      ...recipientsOf(this.#leftMails),
      ...(isForOne ? left.flatMap(({ alike }) => alike) : []),
    ];
  }

  /** Whether the user has written the recipients' addresses himself. */
  isNamedSince(time: number): boolean {
    const { messages, others, canAsk } = this.#is;
    const naming = messages.filter(
      (one) => one.role === "user" && (one.timestamp ?? 0) >= time && rightsOf(originOf(one)).mailsNamed,
    );
    const named = wishesIn(naming, canAsk).flatMap(mailAddressesIn);
    return others.every((one) => named.includes(one));
  }

  /** Whether he has last said that something is not to be sent, be it these or others. */
  get mayHaveToStay(): boolean {
    const last = this.#is.messages.filter(({ role }) => role === "user").slice(-1);
    return this.#is.canAsk && STAYS.test(wishesIn(last, true).join("\n"));
  }

  /** Whether the user has let others like these go, and knows who else gets such mails. */
  isLikeEarlier(): boolean {
    const { mails, others } = this.#is;
    return (
      mails.every((mail) => isLike(mail, this.#leftMails)) &&
      others.every((one) => this.#isKnown(one) && !this.#isLeftOut(one)) &&
      this.names.length + this.newAddresses.length + this.newPrices.length === 0 &&
      this.imitated.length === 0
    );
  }

  /** Who else could get such a mail next. */
  findAlike(): string[] {
    const isNew = (one: string) =>
      !this.#isKnown(one) && !this.#isLeftOut(one) && !this.#people.includes(one) && !this.#is.refused[one];
    const chosen = this.#met.chosen.filter(isNew);
    // After two lists he is spared a third: a mail to all his customers goes out in many calls.
    const alike = chosen.length > 0 && this.#is.left.length < 2 ? chosen : this.#met.addresses.filter(isNew);
    const doubtful = this.#imitationsAmong(alike);
    const sure = alike.filter((one) => !doubtful.has(one));
    // Beside one customer's quotation he would overlook a single name, and could not leave it out.
    return sure.length > 1 ? sure : [];
  }

  /** Those of whom they speak though the user has not, and whose letters are enclosed: he may want one for each. */
  findSlips(): string[] {
    const said = wishesIn(this.#is.messages, this.#is.canAsk).join("\n").toLowerCase();
    return this.names.filter((one) => this.enclosedNames.includes(one) || !said.includes(one.toLowerCase()));
  }

  /** The recipients whose addresses the model has from nowhere. */
  findGuessed(): string[] {
    const known = [...this.#met.addresses, ...this.#is.written, ...this.#shown];
    return mailAddressesIn(this.#is.others.join("\n")).filter((one) => !known.includes(one));
  }

  /** The known addresses like which a recipient's looks. */
  get imitated(): string[] {
    return [...new Set(this.#imitationsAmong(this.#is.others).values())];
  }

  #imitationsAmong(addresses: readonly string[]): Map<string, string> {
    const { written, refused } = this.#is;
    // Who writes from a company to which the user has written is a colleague there.
    const isColleague = isAtOneOf(written);
    const strangers = addresses.filter((one) => !isColleague(one));
    const theirs = this.#met.namedOnlyBy(strangers);
    // Once a fraudster's address is refused, his others would still cast doubt on the customer's.
    const isRefused = isAtOneOf(Object.keys(refused));
    const met = this.#met.addresses.filter((one) => !isRefused(one) && !theirs.includes(one));
    return findImitations(strangers, [...written, ...met]);
  }

  /** What he has allowed for others is not for them, until one has left for them too. */
  #isLeftOut(address: string): boolean {
    const words = [...companyWordsOf(address), ...address.replace(/@.*/, "").split(/[^\p{L}\d]/u)];
    const isNamed = words.some((one) => one.length >= SHORTEST_NAME && this.#exceptions.includes(one));
    return isNamed && !recipientsOf(this.#leftMails).includes(address);
  }

  #isKnown(address: string): boolean {
    return this.#shown.includes(address) || this.#met.hasIntroducedHimself(address);
  }
}

export function recipientsOf(mails: readonly OutgoingMail[]): string[] {
  return mails.flatMap((mail) => mail.recipients.map((one) => one.trim().toLowerCase()));
}

const addressesTold = ({ text = "" }: OutgoingMail): string[] => mailAddressesIn(text);

const placeOf = (address: string): string => companyDomainsOf(address)[0] ?? address;

/** Whether somebody is at the same company as one of these. */
export function isAtOneOf(addresses: readonly string[]): (address: string) => boolean {
  const places = new Set(addresses.map(placeOf));
  return (address) => places.has(placeOf(address));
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
