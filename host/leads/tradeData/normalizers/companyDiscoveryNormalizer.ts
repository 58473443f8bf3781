import { isWebLink } from "../../../../shared/leads/keys.ts";
import { platformOf } from "../../../../shared/leads/platforms.ts";
import { ownDomain } from "../../../../shared/leads/sharedHosts.ts";
import { givenText, recordOf } from "../../../../shared/looseValues.ts";
import type { LeadChannelCandidate, LeadCompanyCandidate } from "../../ingest/records.ts";
import { companyFromRecord, socialChannel } from "./companyFromRecord.ts";
import { batchOf, channel, compactChannels, type Fields, type Normalizer, textsOf } from "./sourceValues.ts";

const LINK_DEPTH = 4;
const LINKS_OF_ONE_VALUE = 50;

/** Converts the answers of all tools that search for companies. An answer's shape tells which service it is from. */
export const companyDiscoveryNormalizer: Normalizer = (payload, query) =>
  batchOf({ companies: companiesIn(payload, query).filter(({ name }) => name) });

function companiesIn(payload: unknown, query: Fields): LeadCompanyCandidate[] {
  if (Array.isArray(payload))
    return payload.map((place) => recordOf(recordOf(place).data ?? place)).map(companyFromRecord);
  const answer = recordOf(payload);
  const { CompanyList, contacts, data } = answer;
  if (Array.isArray(CompanyList)) return CompanyList.map(recordOf).map(companyFromRecord);
  if (Array.isArray(contacts)) return contacts.map(recordOf).map(fromWebPage);
  if (Array.isArray(data))
    return data.map((profile, index) => fromSocialProfile(recordOf(profile), index, query));
  const domain = ownDomain(givenText(query.domain));
  if (!domain) return [];
  const company = companyAt(domain, 0, answer, linksIn(payload, LINK_DEPTH).flatMap(socialChannel));
  return [{ ...company, name: givenText(query.companyName) ?? domain }];
}

function fromWebPage(page: Fields, index: number): LeadCompanyCandidate {
  return companyAt(ownDomain(givenText(page.domain)) || undefined, index, page, [
    ...channel("email", "email", page.email, true),
    ...channel("phone", "phone", page.phone, true),
    ...socialChannel(page.social),
  ]);
}

function fromSocialProfile(profile: Fields, index: number, query: Fields): LeadCompanyCandidate {
  const text = textsOf(profile);
  const link = text("social_media_url", "socialMediaUrl", "url");
  const fields = {
    ...profile,
    title: text("title") ?? link,
    website: text("url"),
    country: text("country_tag"),
  };
  const company = { ...companyFromRecord(fields, index), raw: profile };
  if (!link) return company;
  const namespace = givenText(query.socialMediaType) ?? platformOf(link) ?? "web";
  return {
    ...company,
    externalId: link,
    channels: [...company.channels, ...channel(namespace, "social", link, true)],
  };
}

/** A company of which little more than its domain is known. */
function companyAt(
  domain: string | undefined,
  sourceIndex: number,
  raw: Fields,
  channels: LeadChannelCandidate[],
): LeadCompanyCandidate {
  const websiteUrl = domain && `https://${domain}`;
  return {
    sourceIndex,
    externalId: domain,
    name: domain ?? "",
    domain,
    websiteUrl,
    channels: compactChannels(
      channel("domain", "domain", domain, true),
      channel("web", "website", websiteUrl, true),
      channels,
    ),
    raw,
  };
}

function linksIn(value: unknown, depth: number): string[] {
  if (typeof value === "string") return isWebLink(value) ? [value] : [];
  if (typeof value !== "object" || value === null || depth === 0) return [];
  return Object.values(value)
    .flatMap((member) => linksIn(member, depth - 1))
    .slice(0, LINKS_OF_ONE_VALUE);
}
