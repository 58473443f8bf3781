import { normalizeDomain } from "./keys.ts";

/** The social platforms by their web domains. A platform's name is the namespace of its channels. */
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

/** By the host alone: "fedex.com" ends in the letters of one, and "acme.de/?from=x.com" holds them. */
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
