import type { CompanyQuery } from "../../../shared/leads/companies.ts";
import { hasChannel, IS_EMAIL, IS_PHONE, IS_SOCIAL } from "../database/channelSql.ts";
import { COUNTRY_KEY } from "../database/indexes.ts";
import { type Condition, condition, isBlank } from "../database/sql.ts";
import { clean } from "../database/values.ts";

const WORDS_FOR_UNKNOWN = ["unknown", "未知", "未标注", "未识别"];

/** Sources and users store these two countries under any of their names. */
const aliasGroups = [
  ["cn", "chn", "china", "prc", "中国", "中国大陆", "mainland china"],
  ["us", "usa", "united states", "united states of america", "美国"],
];

export class LeadCountryFilterPolicy {
  append(country: string | undefined, conditions: Condition[]): void {
    const text = clean(country).normalize("NFKC").trim().toLowerCase();
    if (!text) return;
    const stored = WORDS_FOR_UNKNOWN.includes(text)
      ? [""]
      : (aliasGroups.find((group) => group.includes(text)) ?? [text]);
    conditions.push(condition(`${COUNTRY_KEY} IN (${stored.map(() => "?").join(", ")})`, ...stored));
  }
}

const PRESENCE = {
  hasWebsite: `${hasChannel(`ch.kind IN ('website', 'domain') AND NOT ${isBlank("ch.normalized_value")}`)}
    OR NOT ${isBlank("c.primary_domain")} OR NOT ${isBlank("c.website_url")}`,
  hasEmail: hasChannel(IS_EMAIL),
  hasPhone: hasChannel(IS_PHONE),
  hasSocial: hasChannel(IS_SOCIAL),
};

export class LeadPresenceFilterPolicy {
  append(query: CompanyQuery, conditions: Condition[]): void {
    for (const [flag, test] of Object.entries(PRESENCE)) {
      const wanted = query[flag as keyof typeof PRESENCE];
      if (typeof wanted === "boolean") conditions.push(condition(`${wanted ? "" : "NOT "}(${test})`));
    }
  }
}
