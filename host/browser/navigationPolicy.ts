import { DEFAULT_NEW_TAB_URL } from "../../shared/browserPanel.ts";
import { panelNotice } from "../../shared/browserTabTexts.ts";

const EMBEDDED_PROTOCOLS = ["http:", "https:"];
const SEARCH_ADDRESS = "https://www.baidu.com/s?wd=";

/** "2.4GHz", "12.50" and "16:9". Of all names of hosts, only those of four numbers have a number at their end. */
const NUMBER = /^(?!\d+(\.\d+){3}([:/?#]|$))(\d+|[^:/?#]*\.\d[^.:/?#]*)([:/?#]|$)/;
const SEARCH_OPERATOR = /^(site|inurl|intitle|intext|filetype):(?!\/)/i;

/** Whether the address may be handed to the user's own browser, or to the standalone window. */
export function canOpenFromAppShell(url: string): boolean {
  return EMBEDDED_PROTOCOLS.includes(URL.parse(url)?.protocol ?? "");
}

/** Whether a tab may show the address. */
export function isAllowedBrowserUrl(url: string): boolean {
  return isBlankUrl(url) || canOpenFromAppShell(url.trim());
}

export function isBlankUrl(url: string): boolean {
  return url.trim().toLowerCase() === DEFAULT_NEW_TAB_URL;
}

/** Turns what the user typed into the address that he means; what is no address becomes a search. */
export function normalizeBrowserUrl(typed: string): string {
  const text = typed.trim();
  if (text === "" || isBlankUrl(text)) return DEFAULT_NEW_TAB_URL;
  if (isAllowedBrowserUrl(text)) return text;
  const search = SEARCH_ADDRESS + encodeURIComponent(text.toWellFormed());
  if (NUMBER.test(text)) return search;
  const address = `${isInHouse(text) ? "http" : "https"}://${text}`;
  // Checked before schemes, because "localhost:3000" looks like the scheme "localhost:".
  if (/^(localhost|([\w.-]+|\[[\da-f:]+\]):\d+)([/?#]|$)/i.test(text) && URL.canParse(address))
    return address;
  const scheme = /^([a-z][a-z\d+.-]*):\S/i.exec(text)?.[1];
  if (scheme && !SEARCH_OPERATOR.test(text)) throw new Error(panelNotice("protocol", scheme));
  const isAddress = !scheme && !text.includes(" ") && text.includes(".") && URL.canParse(address);
  return isAddress ? address : search;
}

/** Whether the address was typed without "https://" or "http://". */
export function leavesSchemeOpen(typed: string): boolean {
  return !isAllowedBrowserUrl(typed);
}

/**
 * Whether the address is tried with http first: local names and IP numbers seldom have a certificate. Where a port is
 * given, https comes first, since the port may speak either.
 */
function isInHouse(text: string): boolean {
  const host = URL.parse(`http://${text}`)?.host ?? "";
  return /^[\d.]+$|^\[.*\]$|(^|\.)(localhost|local|lan|internal|intranet|corp|home)$/.test(host);
}

/**
 * A form of the address that is equal for all spellings of one page. Only scheme and host are put into lower case,
 * since a server may distinguish paths by case.
 */
export function canonicalUrl(url: string): string {
  const parsed = URL.parse(url);
  if (!parsed) return url;
  parsed.hash = "";
  return parsed.href.replace(/\/$/, "");
}
