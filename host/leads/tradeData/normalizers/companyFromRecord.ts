import { platformOf } from "../../../../shared/leads/platforms.ts";
import { ownDomain } from "../../../../shared/leads/sharedHosts.ts";
import { givenText } from "../../../../shared/looseValues.ts";
import type { LeadChannelCandidate, LeadCompanyCandidate } from "../../ingest/records.ts";
import { MapLocationResolver } from "../../rules/MapLocationResolver.ts";
import { channel, compactChannels, type Fields, numberOf, splitChannels, textsOf } from "./sourceValues.ts";

const SOCIAL_FIELDS = ["Linkedin", "Facebook", "Twitter", "Instagram", "Youtube", "Pinterest"];

const locations = new MapLocationResolver();

export function socialChannel(link: unknown): LeadChannelCandidate[] {
  return channel(platformOf(givenText(link) ?? "") ?? "web", "social", link);
}

/** The company's `name` is empty if the record has neither a name nor a domain. */
export function companyFromRecord(item: Fields, sourceIndex: number): LeadCompanyCandidate {
  const text = textsOf(item);
  const site = text("website", "Website", "url", "URL");
  const isSocialPage = platformOf(site ?? "") !== undefined;
  const websiteUrl = isSocialPage ? undefined : site;
  const domain = ownDomain(text("domain", "Domain")) || ownDomain(websiteUrl) || undefined;
  const place = locations.resolve(item);
  return {
    sourceIndex,
    externalId: text("PlaceId", "place_id", "id", "sourceid"),
    name: text("title", "Name", "name", "companyName", "CompanyName") ?? domain ?? "",
    countryCode: text("country", "Country", "country_tag", "CountryTag") ?? givenText(place.countryCode),
    province: text("Province", "province") ?? place.province,
    city: text("City", "city") ?? place.city,
    address: text("Address", "address"),
    websiteUrl,
    domain,
    industry: text("industryName", "industry", "Types", "keywords"),
    description: text("description", "Description", "tagline"),
    latitude: numberOf(item.Lat ?? item.latitude),
    longitude: numberOf(item.Lng ?? item.longitude),
    categories: text("Types", "categories", "category"),
    rating: numberOf(item.Rating ?? item.rating),
    reviewCount: numberOf(item.ReviewCount ?? item.reviewCount ?? item.reviews),
    openingHours: item.OpenHours ?? item.openingHours,
    mapPlaceId: text("PlaceId", "place_id"),
    mapUrl: text("MapUrl", "mapUrl", "GoogleMapsUrl"),
    logoUrl: text("PhotoUrl", "photoUrl", "logoUrl"),
    channels: compactChannels(
      channel("web", "website", websiteUrl, true),
      channel("domain", "domain", domain, true),
      channel("google_maps", "place_id", item.PlaceId),
      splitChannels("email", "email", text("Email", "email"), true),
      channel("phone", "phone", text("Phone", "phone", "Tel", "tel"), true),
      splitChannels("phone", "phone", text("Tel", "tel")),
      channel("phone", "fax", text("Fax", "fax")),
      ...SOCIAL_FIELDS.map((field) => splitChannels(field.toLowerCase(), "social", item[field])),
      isSocialPage ? socialChannel(site) : [],
    ),
    raw: item,
  };
}
