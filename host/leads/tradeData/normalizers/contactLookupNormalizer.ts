import { normalizeDomain } from "../../../../shared/leads/keys.ts";
import { linkedInCompanyUrl, linkedInPersonUrl } from "../../../../shared/leads/platforms.ts";
import { ownDomain } from "../../../../shared/leads/sharedHosts.ts";
import { givenText, listOf, recordOf } from "../../../../shared/looseValues.ts";
import { distinctTexts } from "../../database/values.ts";
import type { LeadCompanyCandidate, LeadContactCandidate } from "../../ingest/records.ts";
import { companyFromRecord } from "./companyFromRecord.ts";
import {
  batchOf,
  channel,
  compactChannels,
  type Fields,
  type Normalizer,
  numberOf,
  splitChannels,
  textsOf,
} from "./sourceValues.ts";

const MESSENGERS = ["whatsapp", "qq", "wechat", "skype", "yahoo", "gtalk"];

/**
 * Converts the answers of tools that look up a company and its decision makers. A streamed answer may describe the same
 * company in several messages.
 */
export const contactLookupNormalizer: Normalizer = (payload, query) => {
  const companies = new Map<string, LeadCompanyCandidate>();
  const contacts = new Map<string, LeadContactCandidate>();
  for (const item of responseItems(payload)) {
    const data = { ...item, ...recordOf(item.data) };
    const detail = detailOf(data);
    const people = listOf(data.ContactInfo ?? data.contactInfo ?? data.contacts);
    if (!detail && people.length === 0) continue;
    const found = companyFromDetail(detail ?? {}, companies.size, query);
    // If one company had no name, the database would refuse the whole answer.
    if (!found.name) continue;
    const companyKey = (found.externalId ?? found.name).toLowerCase();
    const company = companies.get(companyKey) ?? found;
    companies.set(companyKey, company);
    for (const person of people) {
      const contact = contactFromDetail(recordOf(person), contacts.size, company);
      if (!contact) continue;
      const key =
        `${companyKey}:${contact.externalId ?? contact.fullName}:${contact.position ?? ""}`.toLowerCase();
      if (!contacts.has(key)) contacts.set(key, contact);
    }
  }
  return batchOf({ companies: [...companies.values()], contacts: [...contacts.values()] });
};

function responseItems(value: unknown): Fields[] {
  const record = recordOf(value);
  const list = [value, record.data, record.results, record.items, record.records].find(Array.isArray);
  return list ? list.flatMap(responseItems) : [record];
}

function detailOf(data: Fields): Fields | undefined {
  const detail = recordOf(
    data.LinkedinCompanyDetail ??
      data.linkedinCompanyDetail ??
      data.CompanyDetail ??
      data.companyDetail ??
      data.company,
  );
  if (Object.keys(detail).length > 0) return detail;
  return textsOf(data)("companyName", "CompanyName", "website", "Website", "domain", "Domain")
    ? data
    : undefined;
}

/** The domain that the tool was asked for. Undefined for several: nothing tells to which of them a company belongs. */
function soleDomainOf(query: Fields): string | undefined {
  const [domain, another] = distinctTexts(
    [query.domain, ...listOf(query.domains)].map((value) => normalizeDomain(givenText(value))),
  );
  return another ? undefined : ownDomain(domain);
}

function companyFromDetail(detail: Fields, sourceIndex: number, query: Fields): LeadCompanyCandidate {
  const text = textsOf(detail);
  const detailDomain =
    ownDomain(text("domain", "Domain")) || ownDomain(text("website", "Website")) || undefined;
  const domain = detailDomain ?? soleDomainOf(query);
  const company = companyFromRecord(
    {
      ...detail,
      title: text("companyName", "CompanyName") ?? detailDomain ?? givenText(query.companyName) ?? domain,
      website: text("website", "Website") ?? (domain && `https://${domain}`),
      domain,
      country: text("country", "Country"),
      Address: text("address", "Address"),
    },
    sourceIndex,
  );
  const universalName = text("universalName");
  const page = universalName && linkedInCompanyUrl(universalName);
  return {
    ...company,
    name: company.name || (givenText(query.universalName) ?? ""),
    externalId: text("universalName", "id", "companyId") ?? company.domain,
    foundedOn: text("foundedOn"),
    employeeCount: numberOf(detail.employeeCount),
    logoUrl: text("logoUrl"),
    channels: [...company.channels, ...channel("linkedin", "company_profile", page, true)],
    raw: detail,
  };
}

function contactFromDetail(
  person: Fields,
  sourceIndex: number,
  company: LeadCompanyCandidate,
): LeadContactCandidate | undefined {
  const text = textsOf(person);
  const [firstName = "", lastName = "", profile] = [
    text("firstName"),
    text("lastName"),
    text("publicIdentifier"),
  ];
  const fullName = givenText(`${firstName} ${lastName}`) ?? text("fullName", "name", "Name");
  if (!fullName) return undefined;
  return {
    sourceIndex,
    externalId: text("peopleInfoId", "profileId", "memberId") ?? profile,
    company,
    fullName,
    firstName,
    lastName,
    occupation: text("occupation", "headline", "summary", "description", "about", "bio"),
    position: text("position"),
    countryCode: text("country"),
    location: text("location", "address", "stateName"),
    language: text("language"),
    photoUrl: text("photoUrl"),
    channels: compactChannels(
      channel("linkedin", "person_profile", profile && linkedInPersonUrl(profile)),
      channel("linkedin", "profile_id", person.profileId),
      channel("quandor", "people_info_id", person.peopleInfoId),
      channel("quandor", "member_id", person.memberId),
      splitChannels("email", "email", person.email, true),
      splitChannels("phone", "mobile", person.mobile),
      splitChannels("phone", "phone", person.phone),
      channel("twitter", "social", person.twitter),
      channel("facebook", "social", person.facebook),
      ...MESSENGERS.map((messenger) => channel(messenger, "messaging", person[messenger])),
    ),
    raw: person,
  };
}
