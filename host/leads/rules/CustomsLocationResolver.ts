import { US_STATE_CODES, US_STATES } from "../../../shared/leads/usAddress.ts";
import { clean } from "../database/values.ts";
import { countryCodeOf } from "./countries.ts";

export interface CustomsLocation {
  countryCode?: string;
  province?: string;
  city?: string;
  address?: string;
}

type Place = Pick<CustomsLocation, "province" | "city">;

const IN_THE_USA = /(?:^|[,\s])USA?$|UNITED\s*STATES/;
const IN_CHINA = /(?:^|[,\s])CH?N$|CHINA/;

/** Ways to write a US address. Each pattern captures the city and the code of the state. */
const US_FORMS = [
  /(?:^|[,\s])([A-Z][A-Z .'-]{1,40}),? ([A-Z]{2}) \d{5}(?:-\d{4})?(?:,? ?(?:USA?|UNITED STATES))?$/,
  /\b([A-Z][A-Z'-]{2,}) ([A-Z]{2})(?: \d{5})? (?:USA?|UNITED STATES)$/,
];

const CHINESE_PROVINCES = ["Jiangxi", "Zhejiang", "Guangdong", "Shandong"];
const CHINESE_CITIES = ["Nanchang", "Ningbo", "Shenzhen", "Guangzhou"];

/** Reads locations from customs records, whose country field holds anything from "US" to a whole address. */
export class CustomsLocationResolver {
  resolve(value: unknown): CustomsLocation {
    const address = cleanAddress(clean(value).normalize("NFKC"));
    if (!address) return {};
    const countryCode = countryCodeOf(/\(([a-z]{2,3})\)$/i.exec(address)?.[1] ?? address);
    if (countryCode) return { countryCode };
    const upper = address.toUpperCase();
    if (IN_THE_USA.test(upper)) return { countryCode: "US", ...placeInTheUsa(upper), address };
    if (IN_CHINA.test(upper)) return { countryCode: "CN", ...placeInChina(upper), address };
    return { address };
  }

  normalizeCountry(value: unknown): string | undefined {
    return this.resolve(value).countryCode;
  }
}

export const customsLocationResolver = new CustomsLocationResolver();

/** Leaves one space between words, one comma between parts, and no punctuation at the ends. */
function cleanAddress(text: string): string {
  return text
    .split(/[,;\r\n]/)
    .map((part) => part.replace(/\s+/g, " ").trim())
    .filter(Boolean)
    .join(", ")
    .replace(/ ?\.$/, "");
}

function placeInTheUsa(address: string): Place {
  for (const form of US_FORMS) {
    const [, city = "", state = ""] = form.exec(address) ?? [];
    if (US_STATE_CODES.has(state)) return { province: state, city: city.trim() };
  }
  const letters = compactLetters(address);
  const state = US_STATES.find(([name]) => letters.includes(compactLetters(name)));
  if (!state) return {};
  const [name, province] = state;
  const parts = address.split(", ");
  const statePart = parts.findIndex((part) => compactLetters(part).includes(compactLetters(name)));
  return { province, city: parts[statePart - 1]?.replace(/\d/g, "").trim() || undefined };
}

function placeInChina(address: string): Place {
  const occurs = (name: string) => address.includes(name.toUpperCase());
  return { province: CHINESE_PROVINCES.find(occurs), city: CHINESE_CITIES.find(occurs) };
}

/** Removes all but the letters, because bills of lading break lines in the middle of a word. */
function compactLetters(text: string): string {
  return text.replace(/[^A-Z]/g, "");
}
