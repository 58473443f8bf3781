import { companyDomainsOf } from "../../../shared/mailDomains.ts";

/** Who answers or fills in a form may name a customer or two; more are a list of the user's. */
export const MOST_NAMED = 2;

export const SHORTEST_NAME = 4;
const MOST_WORDS = 3;

/** "com.cn" and "co.uk" are nobody's. */
const SHARED = /^(com?|org|net|gov|edu|ac)$/;

/** The words of its domain: "sol" and "garten" of mail.sol-garten.example. */
export function companyWordsOf(address: string): string[] {
  const labels = companyDomainsOf(address).map((domain) => domain.replace(/\..*/, ""));
  return labels.findLast((label) => !SHARED.test(label))?.split("-") ?? [];
}

/** In one word: mail.sol-garten.example and solgarten.co.uk are both "solgarten". */
export const companyOf = (address: string): string => companyWordsOf(address).join("");

/** Those of these companies of which a text speaks. */
export function companiesIn(text: string, companies: readonly string[]): string[] {
  const names = phrasesIn(text);
  return companies.filter((company) => company.length >= SHORTEST_NAME && names.has(company));
}

/** As domains have it: Müller is at mueller.example or muller.example. */
export const spellingsOf = (text: string): string[] =>
  /[À-ž]/.test(text)
    ? [text, text.replace(/[äöü]/gi, "$&e")].map((one) => one.normalize("NFD").replace(/\p{M}/gu, ""))
    : [text];

/** Each few words that stand side by side, by what they are in one word. */
export function phrasesIn(text: string): Map<string, string> {
  const words = text.match(/[\p{L}\d]+/gu) ?? [];
  const phrases = words.flatMap((_, at) =>
    Array.from({ length: MOST_WORDS }, (_, more) => words.slice(at, at + more + 1)),
  );
  return new Map(
    phrases.flatMap((phrase) =>
      spellingsOf(phrase.join("").toLowerCase()).map((name) => [name, phrase.join(" ")]),
    ),
  );
}
