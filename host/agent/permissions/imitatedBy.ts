import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { companiesIn, companyOf } from "./companiesIn.ts";

/**
 * The one of these that an address looks like without being at the same company: fraudsters buy such domains, or write
 * in a customer's name from elsewhere.
 */
export function imitatedBy(address: string, others: readonly string[]): string | undefined {
  const [domain = ""] = companyDomainsOf(address);
  return others.find((other) => {
    const [known = ""] = companyDomainsOf(other);
    if (`.${domain}`.endsWith(`.${known}`) || known.endsWith(`.${domain}`)) return false;
    if (lookAlike(nameIn(domain), nameIn(known))) return true;
    const isNamesake = personIn(address) === personIn(other);
    if (isNamesake && FULL_NAME.test(personIn(address))) return true;
    const [name = ""] = [companyOf(address), companyOf(other)].sort((one, two) => one.length - two.length);
    const isCalledSo = (one: string) => companiesIn(one.replace(/.*@/, ""), [name]).length > 0;
    if (!isCalledSo(address) || !isCalledSo(other)) return false;
    // Many a shop is called "lampen", with another word.
    return isNamesake || new Set([address, ...others].filter(isCalledSo).map(companyOf)).size === 2;
  });
}

/** Many companies have an "anna" or an "info". */
const FULL_NAME = /^\p{L}+[._-]\p{L}+$/u;

const personIn = (address: string) => address.toLowerCase().replace(/\d*@.*/, "");

const nameIn = (domain: string) => domain.replace(/\.[^.]*$/, "");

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
