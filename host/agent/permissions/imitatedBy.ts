import { companyDomainsOf } from "../../../shared/mailDomains.ts";

/**
 * The one of these that an address looks like without being at the same company: fraudsters buy such domains, or write
 * in a customer's name from elsewhere.
 */
export function imitatedBy(address: string, others: Iterable<string>): string | undefined {
  const [domain = ""] = companyDomainsOf(address);
  return [...others].find((other) => {
    const [known = ""] = companyDomainsOf(other);
    if (domain === known) return false;
    const [name, knownName] = [nameIn(domain), nameIn(known)];
    if (lookAlike(name, knownName)) return true;
    const person = personIn(address);
    if (person !== personIn(other)) return false;
    return FULL_NAME.test(person) || adds(name, knownName) || adds(knownName, name);
  });
}

/** Many companies have an "anna" or an "info". */
const FULL_NAME = /^\p{L}+[._-]\p{L}+$/u;

const personIn = (address: string) => address.toLowerCase().replace(/\d*@.*/, "");

const nameIn = (domain: string) => domain.replace(/\.[^.]*$/, "");

/** Like "lumo-group" to "lumo". */
const adds = (one: string, other: string) => one.startsWith(`${other}-`) || one.endsWith(`-${other}`);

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
