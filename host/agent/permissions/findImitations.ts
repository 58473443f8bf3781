import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { companiesIn, companyOf } from "./companiesIn.ts";

interface Look {
  address: string;
  domain: string;
  /** The domain's letters and digits. */
  letters: string;
  /** The domain without its ending. */
  name: string;
  company: string;
  person: string;
}

/**
 * By those of these addresses that look like another one without being at the same company, which one: fraudsters buy
 * such domains, or write in a customer's name from elsewhere.
 */
export function findImitations(addresses: readonly string[], others: readonly string[]): Map<string, string> {
  const known = others.map(lookOf);
  return new Map(
    addresses.map(lookOf).flatMap((one) => {
      const imitated = known.find((other) => isLike(one, other, known));
      return imitated ? [[one.address, imitated.address]] : [];
    }),
  );
}

function isLike(one: Look, other: Look, known: readonly Look[]): boolean {
  if (`.${one.domain}`.endsWith(`.${other.domain}`) || other.domain.endsWith(`.${one.domain}`)) return false;
  if (lookAlike(one.name, other.name)) return true;
  if (FULL_NAME.test(other.person) && beginningWith(other.person).test(one.person)) return true;
  const isNamesake = one.person === other.person;
  const [shorter, longer] = one.company.length < other.company.length ? [one, other] : [other, one];
  const name = shorter.company;
  const isCalledSo = ({ letters, address }: Look) =>
    letters.includes(name) && companiesIn(address.replace(/.*@/, ""), [name]).length > 0;
  if (!isCalledSo(longer)) return false;
  // Many a shop is called "lampen", with another word.
  return isNamesake || new Set([one, ...known].filter(isCalledSo).map(({ company }) => company)).size === 2;
}

/** Many companies have an "anna" or an "info". */
const FULL_NAME = /^\p{L}+[._-]\p{L}+$/u;

/** Eva Lund is also "evalund" and "eva_lund.lampen", but not "eva.lundgren". */
const beginningWith = (fullName: string): RegExp =>
  new RegExp(`^${fullName.replace(/[._-]/, "[._-]?")}(?!\\p{L})`, "u");

function lookOf(address: string): Look {
  const [domain = ""] = companyDomainsOf(address);
  return {
    address,
    domain,
    letters: domain.replace(/[^\p{L}\d]/gu, ""),
    name: domain.replace(/\.[^.]*$/, ""),
    company: companyOf(address),
    person: address.toLowerCase().replace(/\d*@.*/, ""),
  };
}

/** Whether only a letter or two in the same place differ, like "rn" and "m". */
function lookAlike(one: string, other: string): boolean {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start] === other[start]) start++;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  const changed = Math.max(one.length, other.length) - start - end;
  return changed <= 2 && changed * 4 <= shorter;
}
