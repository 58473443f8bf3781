import { normalizeDomain } from "./keys.ts";

/**
 * The social platforms by their web domains. An account on a platform is stored with the platform's name as
 * `namespace`.
 */
export const PLATFORM_DOMAINS: Record<string, string> = {
  "linkedin.com": "linkedin",
  "facebook.com": "facebook",
  "instagram.com": "instagram",
  "twitter.com": "twitter",
  "x.com": "twitter",
  "youtube.com": "youtube",
  "pinterest.com": "pinterest",
  "tiktok.com": "tiktok",
};

/**
 * The social platform to which a link leads. It compares the whole domain: "fedex.com" ends with "x.com", and
 * "acme.de/?from=x.com" contains it, but neither leads there.
 */
export function platformOf(link: string): string | undefined {
  const domain = normalizeDomain(link).split(".").slice(-2).join(".");
  return Object.hasOwn(PLATFORM_DOMAINS, domain) ? PLATFORM_DOMAINS[domain] : undefined;
}

export function linkedInCompanyUrl(universalName: string): string {
  return `https://www.linkedin.com/company/${universalName}`;
}

export function linkedInPersonUrl(publicIdentifier: string): string {
  return `https://www.linkedin.com/in/${publicIdentifier}`;
}
