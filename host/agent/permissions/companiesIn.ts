import { companyDomainsOf } from "../../../shared/mailDomains.ts";

/** Who answers or fills in a form may name a customer or two; more are a list of the user's. */
export const MOST_NAMED = 2;

const SHORTEST_NAME = 4;
const MOST_WORDS = 3;

/** "com.cn" and "co.uk" are nobody's. */
const SHARED = /^(com?|org|net|gov|edu|ac)$/;

/** As its domain has it: mail.sol-garten.example and solgarten.co.uk are both "solgarten". */
export function companyOf(address: string): string {
  const labels = companyDomainsOf(address).map((domain) => domain.replace(/\..*/, ""));
  return labels.findLast((label) => !SHARED.test(label))?.replaceAll("-", "") ?? "";
}

/** Those of these companies of which a text speaks. */
export function companiesIn(text: string, companies: readonly string[]): string[] {
  const words = text.toLowerCase().match(/[\p{L}\d]+/gu) ?? [];
  const names = new Set(
    words.flatMap((_, at) =>
      Array.from({ length: MOST_WORDS }, (_, more) => words.slice(at, at + more + 1).join("")),
    ),
  );
  return companies.filter((company) => company.length >= SHORTEST_NAME && names.has(company));
}
