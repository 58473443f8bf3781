import type { CompanyRow } from "../database/rows.ts";
import { active } from "../database/sql.ts";
import { clean } from "../database/values.ts";
import { normalizeText } from "../rules/identity.ts";
import type { LeadCleanupStrategy } from "./LeadCleanupStrategy.ts";

type Company = CompanyRow & { channels: number; sources: number };

/** Companies whose name occurs more than once. Only they can be duplicates, and an index finds them quickly. */
const NAMESAKES = `
  SELECT c.*,
    (SELECT count(*) FROM entity_channels WHERE company_id = c.id) AS channels,
    (SELECT count(*) FROM source_records WHERE company_id = c.id) AS sources
  FROM (SELECT normalized_name FROM companies GROUP BY 1 HAVING count(*) > 1 AND length(normalized_name) > 1) repeated
  CROSS JOIN companies c INDEXED BY ix_companies_name USING (normalized_name)
  WHERE ${active("c")} ORDER BY c.normalized_name, c.id`;

export const duplicateCompanyStrategy: LeadCleanupStrategy = {
  rule: "duplicates",
  entityKind: "company",
  label: "疑似重复企业",
  description: "名称相同且地区、地址、域名或地图 PlaceId 等身份信号一致；自动保留资料最完整的一条。",
  risk: "medium",
  find(db) {
    const groups = Map.groupBy(db.all<Company>(NAMESAKES), (company) => company.normalized_name);
    return [...groups.values()].flatMap(clustersOf).flatMap((cluster) => {
      const [kept, ...others] = cluster.toSorted((a, b) => score(b) - score(a) || a.id - b.id);
      const detail = `保留：${kept?.name ?? ""} (${kept?.public_id.slice(0, 8)})`;
      return others.map(({ id, public_id, name }) => ({
        entityId: id,
        publicId: public_id,
        name: name ?? "",
        detail,
      }));
    });
  },
};

type Signals = ReturnType<typeof signalsOf>;

function signalsOf(company: Company) {
  return {
    company,
    domain: normalizeText(company.primary_domain),
    // Not brought to lower case: place ids that differ only in case belong to different places.
    placeId: clean(company.map_place_id),
    address: normalizeText(company.address),
    country: normalizeText(company.country_code),
    city: normalizeText(company.city),
  };
}

function clustersOf(namesakes: Company[]): Company[][] {
  const clusters: Signals[][] = [];
  for (const signals of namesakes.map(signalsOf)) {
    const cluster = clusters.find((members) => members.some((member) => strongMatch(member, signals)));
    if (cluster) cluster.push(signals);
    else clusters.push([signals]);
  }
  return clusters.map((members) => members.map(({ company }) => company));
}

function strongMatch(a: Signals, b: Signals): boolean {
  const same = (signal: keyof Signals) => a[signal] !== "" && a[signal] === b[signal];
  const bothHave = (signal: keyof Signals) => a[signal] !== "" && b[signal] !== "";
  if (same("domain") || same("placeId") || same("address")) return true;
  if (bothHave("domain") || bothHave("placeId")) return false;
  return same("country") && same("city");
}

/** How much would be lost if this duplicate were thrown away: above all the work that the user has put into it. */
function score(company: Company): number {
  const { primary_domain, website_url, address, city, country_code, description, logo_url, map_place_id } =
    company;
  const facts = [
    primary_domain,
    website_url,
    address,
    city,
    country_code,
    description,
    logo_url,
    map_place_id,
  ];
  return (
    (["won", "quoted", "qualified", "following"].includes(company.lifecycle_status) ? 10_000 : 0) +
    1000 * company.followup_count +
    100 * company.contact_count +
    20 * company.channels +
    5 * company.sources +
    facts.filter(clean).length
  );
}
