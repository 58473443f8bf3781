import type { CompanyQuery } from "../../../shared/leads/companies.ts";
import { hasChannel, IS_EMAIL, IS_PHONE, IS_SOCIAL } from "../database/channelSql.ts";
import { COUNTRY_KEY, HAS_BLANK_SITE } from "../database/indexes.ts";
import { type Condition, condition, isBlank } from "../database/sql.ts";
import { clean } from "../database/values.ts";
import { countryCodeOf } from "../rules/countries.ts";

const WORDS_FOR_UNKNOWN = ["unknown", "未知", "未标注", "未识别"];

export class LeadCountryFilterPolicy {
  append(country: string | undefined, conditions: Condition[]): void {
    const text = clean(country).normalize("NFKC").trim().toLowerCase();
    if (!text) return;
    const key = WORDS_FOR_UNKNOWN.includes(text) ? "" : (countryCodeOf(text)?.toLowerCase() ?? text);
    conditions.push(condition(`${COUNTRY_KEY} = ?`, key));
  }
}

const HAS_SITE_CHANNEL = hasChannel(
  `ch.kind IN ('website', 'domain') AND NOT ${isBlank("ch.normalized_value")}`,
);

const PRESENCE = {
  hasWebsite: `c.id NOT IN (SELECT id FROM companies INDEXED BY ix_companies_blank_site WHERE ${HAS_BLANK_SITE})
    OR ${HAS_SITE_CHANNEL}`,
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
