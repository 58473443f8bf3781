import { createRequire } from "node:module";
import { nullableText } from "../database/values.ts";

const require = createRequire(import.meta.url);

/**
 * Sources write country names in any of these languages. If two languages have the same name for different countries,
 * the earlier one counts.
 */
const LANGUAGES = "en zh de es fr it pt ja ru nl pl sv no da tr ko".split(" ");

/** Spellings in customs data that the `i18n-iso-countries` library lacks. */
const OUR_ALIASES = {
  CN: ["PRC", "P.R. China", "Mainland China", "中国大陆"],
  GB: ["England"],
  HK: ["中国香港"],
  KR: ["Korea"],
  LA: ["Laos"],
  MO: ["Macau", "中国澳门"],
  TW: ["中国台湾"],
  VN: ["Viet Nam"],
};

let countryAliases: Map<string, string> | undefined;

/** The two-letter code for a text that as a whole is a country's name or code, in any letter case. */
export function countryCodeOf(text: string): string | undefined {
  countryAliases ??= readCountryAliases();
  return countryAliases.get(aliasKey(text));
}

/** How a country is stored: as its code if the text is a known country, otherwise as the text itself. */
export function storedCountry(value: unknown): string | null {
  const text = nullableText(value);
  return text && (countryCodeOf(text) ?? text);
}

function readCountryAliases(): Map<string, string> {
  // Loaded here because it is slow to load, and the program often runs without ever needing it.
  const countries: typeof import("i18n-iso-countries") = require("i18n-iso-countries");
  const codes = Object.entries(countries.getAlpha2Codes()).map(
    ([two, three]) => [two, [two, three]] as const,
  );
  const names = LANGUAGES.flatMap((language) =>
    Object.entries(countries.getNames(language, { select: "all" })),
  );
  const aliases = new Map<string, string>();
  for (const [code, texts] of [...codes, ...Object.entries(OUR_ALIASES), ...names]) {
    for (const key of texts.map(aliasKey)) if (!aliases.has(key)) aliases.set(key, code);
  }
  return aliases;
}

/** The key by which names are compared: "U.S.A." gives "usa", and "Côte d'Ivoire" gives "cotedivoire". */
function aliasKey(text: string): string {
  return text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
}
