// The forms in which addresses and numbers are compared. Some are stored, so none may change between releases.

/** Node.js and browsers both have `URL`. It is declared here because shared code can use the types of neither. */
declare const URL: { parse(address: string): { hostname: string } | null };

const WEB_SCHEME = /^https?:\/\//i;

export function isWebLink(text: string): boolean {
  return WEB_SCHEME.test(text);
}

/** Adds the scheme to a web address. Sources and users often leave it out. */
export function httpUrl(address: string): string {
  return isWebLink(address) ? address : `https://${address}`;
}

/** The bare host of a domain or an address: "HTTPS://www.Acme.de/about" gives "acme.de". */
export function normalizeDomain(value: string | null | undefined): string {
  const text = value?.trim() ?? "";
  if (!text) return "";
  const host = URL.parse(httpUrl(text))?.hostname;
  return host === undefined ? linkKey(text).replace(/\/.*/s, "") : host.replace(/^www\./, "");
}

/** Whether an address belongs to a site: the domain of either may be a subdomain of the other's. */
export function isAtSite(address: string, site: string | null): boolean {
  const [own, other] = [normalizeDomain(site), normalizeDomain(address.split("@")[1])];
  return (
    own !== "" && other !== "" && (own === other || other.endsWith(`.${own}`) || own.endsWith(`.${other}`))
  );
}

/** A link without what its spellings differ in: letter case, scheme, "www." and closing slashes. */
export function linkKey(link: string): string {
  return link
    .toLowerCase()
    .replace(WEB_SCHEME, "")
    .replace(/^www\./, "")
    .replace(/(?<!\/)\/+$/, "");
}

export function digitsOf(text: string): string {
  return text.replace(/\D/g, "");
}

/** North American numbers come with and without their country code; both are one number. */
export function phoneKey(number: string): string {
  return digitsOf(number).replace(/^1(?=\d{10}$)/, "");
}
