// Every pattern here must run in linear time: a foreign web page may consist of 2 MB of a single letter.
import { PLATFORM_DOMAINS } from "../../../shared/leads/platforms.ts";

/** Without the look-behind, the search would start again at every letter of an inline image and take extremely long. */
const EMAIL = /(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]*\w/g;
const ASSET_NAME = /\.(png|jpe?g|gif|svg|css|js)$/i;
const TEL_LINK = /\bhref=["']?tel:(?:\/\/)?((?:[+( ]|%2[0b]){0,4}\d(?:[\d ().-]|%20){3,40})/i;
const MARKUP = /<(script|style)\b[\s\S]*?(?:<\/\1|$)|<[^<>]*>/gi;
const NUMBER = /[+\d][\d\s().-]{6,20}\d/g;
const DOMAINS = Object.keys(PLATFORM_DOMAINS).join("|").replaceAll(".", "\\.");
const SOCIAL_LINK = new RegExp(`https?://(?:www\\.)?(?:${DOMAINS})/[^\\s"'<>]*`, "i");

/** The first phone number, email address and social link in a web page, or "" where it has none. */
export function findContactDetails(page: string) {
  return {
    phone: findPhone(page),
    email: firstMatch(page, EMAIL, (address) => !ASSET_NAME.test(address)),
    social: SOCIAL_LINK.exec(page)?.[0] ?? "",
  };
}

/** Searches `tel:` links and the plain text. Markup has other long numbers, such as in "style.css?ver=1699999999". */
function findPhone(page: string): string {
  const linked = TEL_LINK.exec(page)?.[1];
  if (linked) return decodeURIComponent(linked).trim();
  // Tags are replaced by "|", because a space would join the numbers of two table cells into one.
  return firstMatch(page.replace(MARKUP, "|"), NUMBER, (number) => /\d{7}/.test(number));
}

function firstMatch(text: string, pattern: RegExp, fits: (match: string) => boolean): string {
  for (const [match] of text.matchAll(pattern)) if (fits(match)) return match;
  return "";
}
