import { PART_SEPARATOR } from "../../../shared/leads/sources.ts";
import { clean, distinctTexts, firstText, nullableNumber } from "../database/values.ts";

export interface SearchMetadata {
  keyword: string | null;
  keywords: string[];
  region: string | null;
  countryCode: string | null;
  latitude: number | null;
  longitude: number | null;
  /** The title stored with the search batch. The list shows the one that `LeadBatchTitleBuilder` makes. */
  title: string;
}

const KEYWORD_FIELDS = [
  "keyword",
  "ProductName",
  "hs_code_product",
  "productdesc",
  "Product_Desc",
  "HS_Code",
  "CompanyName",
  "companyName",
  "importer",
  "Importer",
  "exporter",
  "Exporter",
  "universalName",
  "domain",
  "domains",
];
export const REGION_FIELDS = ["location", "region", "city"];
const COUNTRY_FIELDS = ["CountryTag", "importercountrytag", "salescountrytag", "origincountrytag"];

/** Reads what a search was about from a tool's input and the user's words. */
export class SearchMetadataExtractor {
  extract(toolName: string, query: Record<string, unknown>, userRequest?: string | null): SearchMetadata {
    const urls = Array.isArray(query.urls) ? query.urls.slice(0, 5) : [];
    const keywords = distinctTexts([...KEYWORD_FIELDS.flatMap((field) => query[field]), ...urls]);
    const keyword = keywords[0] ?? null;
    const point = searchPoint(query.lat, query.lng);
    const region =
      firstText(query, REGION_FIELDS) ||
      regionFromRequest(userRequest) ||
      (point && `${point.latitude.toFixed(5)}, ${point.longitude.toFixed(5)}`);
    return {
      keyword,
      keywords,
      region,
      countryCode: firstText(query, COUNTRY_FIELDS) || null,
      latitude: point?.latitude ?? null,
      longitude: point?.longitude ?? null,
      title:
        foldSpaces(userRequest).slice(0, 120) ||
        [keyword, region, sourceLabel(toolName)].filter(Boolean).join(PART_SEPARATOR),
    };
  }
}

export function searchPoint(lat: unknown, lng: unknown): { latitude: number; longitude: number } | null {
  const [latitude, longitude] = [nullableNumber(lat), nullableNumber(lng)];
  return latitude === null || longitude === null ? null : { latitude, longitude };
}

export function sourceLabel(toolName: string): string {
  if (toolName === "tavo_map_pro") return "地图搜索";
  if (toolName === "tavo_search_pro") return "企业搜索";
  if (toolName.includes("contact")) return "联系人搜索";
  if (toolName.includes("sns")) return "社媒搜索";
  if (toolName === "query_shipping") return "航运搜索";
  return toolName.startsWith("query_") ? "海关搜索" : "客户开发";
}

/** The place in a Chinese request for buyers. It ends before "的", because the goods that they buy come after that. */
const BUYERS_OF_PLACE = String.raw`\s*((?:(?!的)[\p{sc=Han}A-Za-z])(?:(?!的)[\p{sc=Han}A-Za-z .\-]){1,24}?)(?:的[^，。；,;]{0,24}?)?(?:采购商|买家|客户|经销商|分销商|供应商)`;
const BUYERS_IN_PLACE = new RegExp(`在${BUYERS_OF_PLACE}`, "u");
const SEARCH_FOR_BUYERS = new RegExp(`(?:在|开发|搜索|查找)${BUYERS_OF_PLACE}`, "u");
/** The place in an English request. A full stop ends it, but not the one in "St. Louis". */
const ENGLISH_PLACE =
  /\bin\s+(?!(?:Excel|Word|English|Chinese|PDF|CSV)\b)([A-Z][A-Za-z .-]{1,30}?)(?:\s+(?:buyers?|customers?|distributors?|importers?)\b|\s+(?=and\b|with\b)|[,;]|(?<!\b[A-Z][a-z]?)\.|$)/;

/** The place that the user's request names, or "". */
export function regionFromRequest(request: string | null | undefined): string {
  const text = withoutMention(request);
  const place =
    BUYERS_IN_PLACE.exec(text)?.[1] ??
    SEARCH_FOR_BUYERS.exec(text)?.[1]
      ?.replace(/^(?:一下|一些)/, "")
      .replace(/^(?:\S+\s+)?在\s*/, "") ??
    ENGLISH_PLACE.exec(text)?.[1];
  return clean(place);
}

/** Removes the "@expert" with which a request may begin. */
export function withoutMention(request: string | null | undefined): string {
  return clean(request).replace(/^@\S+\s*/, "");
}

export function foldSpaces(text: string | null | undefined): string {
  return clean(text).replace(/\s+/g, " ");
}
