import type { OutgoingMail } from "../../../runtime/loop/Reach.ts";
import type { Message } from "../../../runtime/models/types.ts";
import { jsonIn, recordOf, recordsIn, textOf } from "../../../shared/looseValues.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { companyOf, companyWordsOf, phrasesIn, SHORTEST_NAME, spellingsOf } from "./companiesIn.ts";
import { hasPrice, pricesIn } from "./pricesIn.ts";
import { textsIn } from "./textsIn.ts";

/** A mail, or all that another tool has told. */
interface Reading {
  text: string;
  senders: Person[];
  recipients: Person[];
}

interface Person {
  name: string;
  address: string;
}

/** Whom a run has met, and how: anybody can name others in his mails and on his pages. */
export class Encounters {
  /** Those that the model has read before it wrote them. */
  readonly addresses: string[];
  /** Those of them that it has written since, in a mail or a list: it has them in mind. */
  readonly chosen: string[];
  readonly #readings: Reading[];
  /** Who has sent and got the mails that it has read. */
  readonly #people: Person[];
  /** By mail. */
  readonly #correspondents: Set<string>;
  readonly #openedSites: string[];

  /** `written` are those to whom the user has written before. */
  constructor(messages: readonly Message[], written: readonly string[]) {
    this.addresses = addressesFound(messages);
    // A refusal repeats what was to be sent.
    const isRead = (one: Message) => one.role !== "assistant" && !(one.role === "toolResult" && one.isError);
    this.#readings = messages.filter(isRead).flatMap(readingsIn);
    const senders = this.#readings.flatMap((one) => one.senders);
    this.#people = [...senders, ...this.#readings.flatMap(({ recipients }) => recipients)];
    this.#correspondents = new Set([...written, ...senders.map(({ address }) => address)]);
    const calls = textsIn(messages.filter(({ role }) => role === "assistant").map(({ content }) => content));
    const named = new Set(mailAddressesIn(calls));
    this.chosen = this.addresses.filter((one) => named.has(one));
    this.#openedSites = [...calls.matchAll(/^https?:\/\/([\w.-]+)\S*$/gm)].map(([, host]) => `.${host}`);
  }

  /** By mail or on his company's website, or the user has written to him before. */
  hasIntroducedHimself(address: string): boolean {
    if (this.#correspondents.has(address)) return true;
    const domains = this.addresses.includes(address) ? companyDomainsOf(address) : [];
    return this.#openedSites.some((site) => domains.some((domain) => site.endsWith(`.${domain}`)));
  }

  /** Whom only these have named, like a customer's own forwarder: he is no news to them. */
  namedOnlyBy(recipients: string[]): string[] {
    const theirs = new Set(recipients.map(ownerOf));
    const others = this.#readings.filter(
      ({ senders }) => !senders.some(({ address }) => theirs.has(ownerOf(address))),
    );
    const known = [...this.#correspondents, ...others.flatMap(({ text }) => mailAddressesIn(text))];
    const owners = new Set(known.map(ownerOf));
    return this.addresses.filter((one) => !owners.has(ownerOf(one)));
  }

  /**
   * Of whom a mail speaks beside its `partners`, by any word that only his name has. It is no name if a mail that has left
   * or several people use it without him: "Fliesen" is what the trader sells, whatever "Fliesen Brandl" is called. One alone
   * may want to hear of a competitor, but writes no name small, and nor does the mail. What is enclosed is the recipient's
   * own when it names him.
   */
  namedBy(
    { text = "", enclosed = [] }: OutgoingMail,
    recipients: string[],
    partners: string[],
    left: readonly OutgoingMail[],
  ): { all: string[]; enclosed: string[] } {
    const owners = this.#ownersOfNames();
    const theirs = partners.map(ownerOf);
    const sent = left.map((one) => ({
      text: spellingsOf(`${one.recipients}\n${one.text}\n${one.enclosed}`).join("\n"),
    }));
    const isCommon = (word: string, owner: string) => {
      if (isOrdinaryIn(text, word)) return true;
      const hasWordAlone = (one: { text: string }) =>
        one.text.toLowerCase().includes(word) && !mailAddressesIn(one.text).map(ownerOf).includes(owner);
      const uses = this.#readings.filter((one) => one.senders.length > 0 && hasWordAlone(one));
      const users = new Set(uses.map(({ senders: [sender] }) => ownerOf(sender?.address ?? "")));
      return sent.some(hasWordAlone) || users.size > 1 || uses.some(({ text }) => text.includes(word));
    };
    const readers = recipients.map(ownerOf);
    const namesReader = (word: string) => readers.includes(owners.get(word) ?? "");
    const foreign = enclosed.filter((one) => ![...phrasesIn(one).keys()].some(namesReader));
    const isTheirs = (word: string) => theirs.includes(word) || theirs.includes(owners.get(word) ?? "");
    // Also when a fraudster goes by the same name.
    const theirNames = new Set(partners.flatMap((one) => [...phrasesIn(one.replace(/@.*/, "")).keys()]));
    const namesIn = (texts: string[]) => {
      const named = new Map<string, string>();
      for (const name of texts.join("\n").match(NAMES) ?? []) {
        const phrases = [...phrasesIn(name)];
        // In "Sol Garten GmbH" the last word is Sol Garten's, whoever else has it.
        if (phrases.some(([word]) => isTheirs(word))) continue;
        for (const [word, phrase] of phrases) {
          const owner = owners.get(word);
          if (!owner || theirNames.has(word) || isCommon(word, owner)) continue;
          if (phrase.length > (named.get(owner)?.length ?? 0)) named.set(owner, phrase);
        }
      }
      return [...named.values()];
    };
    return { all: namesIn([text, ...foreign]), enclosed: namesIn(foreign) };
  }

  /** The prices in a letter that the run has only from others' mails: anybody can claim one there. */
  pricesClaimed(letter: string, isOwn: (address: string) => boolean): string[] {
    const isOurs = ({ senders }: Reading) => senders.every(({ address }) => isOwn(address));
    return pricesIn(letter).filter((price) => {
      const naming = this.#readings.filter(({ text }) => hasPrice(text, price));
      return naming.length > 0 && !naming.some(isOurs);
    });
  }

  /** By the words of their names; nobody has one that several have, but an imitator takes no company its name. */
  #ownersOfNames(): Map<string, string | undefined> {
    const owners = new Map<string, string | undefined>();
    const names = [
      ...this.addresses.map((address) => ({ words: companyWordsOf(address), address })),
      ...this.#people.map(({ name, address }) => ({ words: [...phrasesIn(name).keys()], address })),
    ];
    for (const { words, address } of names) {
      const owner = ownerOf(address);
      for (const word of words.filter(({ length }) => length >= SHORTEST_NAME))
        owners.set(word, owners.has(word) && owners.get(word) !== owner ? undefined : owner);
    }
    const companies = [...this.#correspondents, ...this.addresses].map(companyOf);
    for (const company of companies.filter(({ length }) => length >= SHORTEST_NAME))
      owners.set(company, company);
    return owners;
  }
}

/** Words with capitals, side by side, as in "Hogar y Campo". */
const NAMES = /\p{Lu}[\p{L}\d]*(?:[ &-]+(?:\p{Ll} )?\p{Lu}[\p{L}\d]*)*/gu;

/** Who sells camping lamps, or "Campinglampen", doesn't speak of "Küste Camping". */
function isOrdinaryIn(text: string, word: string): boolean {
  const withoutAddresses = text.split(/\s/).filter((one) => !/[@.]\p{L}/u.test(one));
  const words =
    spellingsOf(withoutAddresses.join(" "))
      .join("\n")
      .match(/[\p{L}\d]+/gu) ?? [];
  return words.some(
    (one) => one === word || (one.length > word.length + 2 && one.toLowerCase().startsWith(word)),
  );
}

/** Who writes from a free address is his own company. */
export const ownerOf = (address: string): string => companyOf(address) || address;

/** Any number stands in one of them. */
const RECORD_ID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

function readingsIn({ content }: Message): Reading[] {
  const text = recordsIn(content)
    .map((part) => textOf(part.text))
    .join("\n");
  // Notes may follow it.
  const result = recordOf(jsonIn(text.slice(0, text.lastIndexOf("\n}") + 2)));
  const mails = recordsIn(result.messages ?? [result]).filter(({ from }) => recordsIn(from).length > 0);
  if (mails.length === 0)
    return [{ text: textsIn(content).replace(RECORD_ID, ""), senders: [], recipients: [] }];
  return mails.map((mail) => ({
    text: spellingsOf(textsIn(mail)).join("\n"),
    senders: [mail.from, mail.replyTo].flatMap(peopleIn),
    recipients: peopleIn(mail.to),
  }));
}

const peopleIn = (list: unknown): Person[] =>
  recordsIn(list).map(({ name, address }) => ({
    name: textOf(name),
    address: textOf(address).toLowerCase(),
  }));

function addressesFound(messages: readonly Message[]): string[] {
  const found = new Map<string, boolean>();
  for (const { role, content } of messages) {
    // A mail's number looks like an address.
    for (const address of mailAddressesIn(textsIn(content).replace(/"<.*?>"/g, ""))) {
      if (!found.has(address)) found.set(address, role !== "assistant");
    }
  }
  return [...found].flatMap(([address, isFound]) => (isFound ? address : []));
}
