import { expect, test } from "vitest";
import { normalizeDomain } from "../../../shared/leads/keys.ts";
import { customsLocationResolver } from "./CustomsLocationResolver.ts";
import { fingerprint, normalizeChannel } from "./identity.ts";
import { LeadBatchTitleBuilder } from "./LeadBatchTitleBuilder.ts";
import { LeadChannelPresentationService } from "./LeadChannelPresentationService.ts";
import { MapLocationResolver } from "./MapLocationResolver.ts";
import { regionFromRequest, SearchMetadataExtractor } from "./SearchMetadataExtractor.ts";

test("stored keys keep their form", () => {
  expect(["https://user@www.Müller.de:8080/x", "HTTP://www.not a host/x", " "].map(normalizeDomain)).toEqual([
    "xn--mller-kva.de",
    "not a host",
    "",
  ]);
  expect(normalizeChannel("person_profile", " HTTPS://www.LinkedIn.com/in/Eva// ")).toBe(
    "linkedin.com/in/eva",
  );
  // The SHA-256 of {"a":[{"x":1,"y":null}],"b":"宏"}.
  expect(fingerprint({ b: "宏", a: [{ y: null, x: 1 }] })).toBe(
    "0bee7651ee010cc78c663aa318a8d926257e11f03b7cde9c0ba066d781e8f526",
  );
});

test.each([
  ["搜索一下美国的采购商", "美国"],
  ["@销售助手 帮我找在迪拜的经销商", "迪拜"],
  ["开发 New York 客户", "New York"],
  ["find furniture buyers in Germany", "Germany"],
  ["who in South Africa distributors trust", "South Africa"],
  ["Find ten importers in Germany and list them in Excel", "Germany"],
  ["Find buyers in St. Louis. Not the big ones", "St. Louis"],
  ["find buyers in bulk, in Excel", ""],
])("the request %s names the region %s", (request, region) => {
  expect(regionFromRequest(request)).toBe(region);
});

test.each([
  [
    { lat: "52.52", lng: 13.4 },
    undefined,
    { region: "52.52000, 13.40000", title: "52.52000, 13.40000 · 地图搜索" },
  ],
  [{ lat: null, lng: "", keyword: " sofa " }, "", { region: null, latitude: null, title: "sofa · 地图搜索" }],
  [{ domains: ["a.de", "a.de"], urls: [..."123456"] }, "", { keywords: ["a.de", "1", "2", "3", "4", "5"] }],
  [
    { salescountrytag: "cn" },
    `a \n b${"c".repeat(300)}`,
    { countryCode: "cn", title: `a b${"c".repeat(117)}` },
  ],
])("the query %j", (query, request, metadata) => {
  expect(new SearchMetadataExtractor().extract("tavo_map_pro", query, request)).toMatchObject(metadata);
});

test.each([
  ["@专家 请帮我找一下 纽约的家具店", "纽约的家具店"],
  ["Please find me sofa importers", "sofa importers"],
  ["继续", "纽约 · sofa · 地图客户"],
  ["请补全这些客户的联系方式 selection_id=7", "纽约 · sofa · 地图客户"],
  ["Complete the companies of the customer selection 81fd4c6b: phone", "纽约 · sofa · 地图客户"],
  [null, "纽约 · sofa · 地图客户"],
])("the batch of the request %s is listed as %s", (userRequest, title) => {
  const keywords = ["https://acme.de/a", "acme.de", "sofa"];
  expect(new LeadBatchTitleBuilder().build({ userRequest, keywords, region: "纽约", sources: ["map"] })).toBe(
    title,
  );
});

test.each<[string, ...(string | undefined)[]]>([
  ["Viet Nam", "VN"],
  ["德国", "DE"],
  ["Norge", "NO"],
  ["u.s.a.", "US"],
  ["Somewhere Trading （DEU）", "DE"],
  ["12 Main St,  San Antonio, tx 78205-1234, USA", "US", "TX", "SAN ANTONIO"],
  ["500 HARBOR BLVD 7 MIAMI FL US", "US", "FL", "MIAMI"],
  ["1 Elm Rd, Wheeling 26003, West Vir ginia, United States", "US", "WV", "WHEELING"],
  ["Little Rock, Arkansas, UnitedStates", "US", "AR", "LITTLE ROCK"],
  ["Bao'an, Shenzhen, Guangdong, China", "CN", "Guangdong", "Shenzhen"],
  ["1 Rue de Campus"],
  ["--"],
])("the customs text %s lies in %s", (text, countryCode, province, city) => {
  const { address: _, ...place } = customsLocationResolver.resolve(text);
  expect(place).toEqual({ countryCode, province, city });
});

test.each([
  [
    { Country: "Deutschland", state: "BE", locality: "Berlin" },
    { countryCode: "DE", province: "BE", city: "Berlin" },
  ],
  [{ Address: "1 Main St, Austin , tx 78701-1234" }, { countryCode: "US", province: "TX", city: "Austin" }],
  [
    { Address: "1 Main St, Austin, TX 78701", country: "MX" },
    { countryCode: "MX", province: "TX", city: "Austin" },
  ],
  [{ Address: "Via Roma 1, Milano, XX 20121", Country: "Atlantis" }, { countryCode: "" }],
])("the map record %j", (record, location) => {
  expect(new MapLocationResolver().resolve(record)).toEqual(location);
});

test("channels are shown one value each, once, and without identifiers", () => {
  const rows = [
    ["email", "email", "<eva@acme.de>, tom@acme.de.; nobody@acme"],
    ["other", "Email", "EVA@acme.de"],
    ["phone", "phone", "+1 (212) 555-0100; none"],
    ["phone", "mobile", "212-555-0100"],
    ["facebook", "social", "https://facebook.com/a,b, www.facebook.com/c"],
    ["web", "website", "https://www.acme.de/"],
    ["web", "website", "acme.de"],
    ["google_maps", "place_id", "ChIJ"],
    ["linkedin", "person_profile", "linkedin.com/in/eva"],
  ].map(([namespace, kind, value]) => ({ namespace, kind, value }));
  const shown = new LeadChannelPresentationService().present(rows, { hidePersonalProfiles: true });
  expect(shown.map(({ value }) => value)).toEqual([
    "eva@acme.de",
    "tom@acme.de",
    "+1 (212) 555-0100",
    "https://facebook.com/a,b",
    "www.facebook.com/c",
    "https://www.acme.de/",
  ]);
});
