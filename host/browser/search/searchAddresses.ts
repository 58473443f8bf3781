const GOOGLE_HOST = /^(www\.)?google(\.[a-z]{2,3}){1,2}$/;
const BING_DOMAIN = "bing.com";
const TRACKING_PARAMETER = /^(utm_.+|gclid|fbclid|ref|ref_|source|spm)$/i;

export function isBingHost(hostname: string): boolean {
  return hostname === BING_DOMAIN || hostname.endsWith(`.${BING_DOMAIN}`);
}

export function parseWebUrl(address: string): URL | undefined {
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
}

/** The target of a link that leads through Google's redirect page; undefined for other links. */
export function googleTarget({ hostname, pathname, searchParams }: URL): string | undefined {
  if (!GOOGLE_HOST.test(hostname) || pathname !== "/url") return undefined;
  return searchParams.get("q") ?? searchParams.get("url") ?? undefined;
}

/** Gives all spellings of a page's address one form, whichever engine it is from. Undefined if it is no web address. */
export function canonicalizeSearchUrl(address: string): string | undefined {
  const url = parseWebUrl(address);
  if (!url) return undefined;
  const isBingClick = isBingHost(url.hostname) && url.pathname === "/ck/a";
  const target = googleTarget(url) ?? (isBingClick && decodeBingRedirect(url.searchParams.get("u")));
  if (target) return canonicalizeSearchUrl(target);
  url.hash = "";
  // The query is rewritten only if a parameter has to go: `URLSearchParams` also changes how the others are escaped.
  const tracking = [...url.searchParams.keys()].filter((name) => TRACKING_PARAMETER.test(name));
  for (const name of tracking) url.searchParams.delete(name);
  if (url.pathname !== "/") url.pathname = url.pathname.replace(/\/+$/, "");
  return url.href;
}

/** The target of a link through Bing's redirect page. `value` is the link's parameter `u`. */
export function decodeBingRedirect(value: string | null): string | undefined {
  const target = Buffer.from(value?.replace(/^a1/, "") ?? "", "base64url").toString("utf8");
  return /^https?:\/\//i.test(target) ? target : undefined;
}

/** The site's name for the reader, without "www.". */
export function domainOf(address: string): string {
  return URL.parse(address)?.hostname.replace(/^www\./, "") ?? "";
}
