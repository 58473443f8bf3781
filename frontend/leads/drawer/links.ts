// Makes links from the contact data of companies. Those come from foreign sources, so only http and https addresses
// become web links.
import type { CompanyListItem } from "../../../shared/leads/companies.ts";
import type { PresentedChannel } from "../../../shared/leads/companyDetail.ts";
import { httpUrl, isWebLink, linkKey, phoneKey } from "../../../shared/leads/keys.ts";
import { linkedInCompanyUrl, linkedInPersonUrl } from "../../../shared/leads/platforms.ts";
import { getI18n } from "../../shell/i18n/language.ts";

export type Channel = Pick<PresentedChannel, "namespace" | "kind" | "value">;

export const PHONE_KINDS = ["phone", "mobile"];
export const PROFILE_KINDS = ["social", "company_profile", "person_profile"];

const PROFILE_HOSTS: Record<string, string> = {
  twitter: "x.com",
  instagram: "www.instagram.com",
  facebook: "www.facebook.com",
};

/** The channels of these kinds. An address or number that is written in several ways is listed once. */
export function uniqueChannels(channels: Channel[], kinds: string[]): Channel[] {
  const seen = new Set([""]);
  return channels.filter((channel) => {
    const key = keyOf(channel);
    return kinds.includes(channel.kind) && !seen.has(key) && seen.add(key);
  });
}

function keyOf(channel: Channel): string {
  if (PHONE_KINDS.includes(channel.kind)) return phoneKey(channel.value);
  // Compares links, not handles: a company often has the same handle on every platform.
  return linkKey(PROFILE_KINDS.includes(channel.kind) ? (socialHref(channel) ?? "") : channel.value.trim());
}

/** The link to a social profile. Sources give a whole link, one without "https://", or only the handle. */
export function socialHref({ namespace, kind, value }: Channel): string | undefined {
  if (isWebLink(value) || /^[\w.]+\.com\//i.test(value)) return httpUrl(value);
  const handle = value.trim().replace(/^@/, "").trim();
  if (!handle) return undefined;
  if (namespace === "linkedin")
    return (kind === "company_profile" ? linkedInCompanyUrl : linkedInPersonUrl)(handle);
  return Object.hasOwn(PROFILE_HOSTS, namespace)
    ? `https://${PROFILE_HOSTS[namespace]}/${handle}`
    : undefined;
}

/** The address is encoded, or it could add hidden recipients with "?bcc=". */
export function mailtoHref(address: string): string {
  return `mailto:${encodeURIComponent(address).replace("%40", "@")}`;
}

export function mapHref({ mapUrl, latitude, longitude, address }: CompanyListItem): string | undefined {
  if (mapUrl && isWebLink(mapUrl)) return mapUrl;
  const place =
    latitude !== null && longitude !== null ? `${latitude},${longitude}` : encodeURIComponent(address ?? "");
  return place ? `https://www.google.com/maps/search/?api=1&query=${place}` : undefined;
}

export function normalizeHttpUrl(value: string): string {
  const texts = getI18n().runtime.browserWorkspace;
  const address = value.trim();
  if (!address) throw new Error(texts.emptyUrl);
  if (!isWebLink(address) && /^[a-z]+:\/\//i.test(address)) throw new Error(texts.unsupportedProtocol);
  return new URL(httpUrl(address)).href;
}

/** Opens a link in the program's separate browser window, where the user stays signed in to social platforms. */
export async function openLeadUrl(url: string): Promise<void> {
  const address = normalizeHttpUrl(url);
  const browserWindow = window.__TAVOAGENT_BROWSER_WINDOW__;
  if (!browserWindow) throw new Error(getI18n().runtime.browserWorkspace.unavailable);
  await browserWindow.open(address);
}
