import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { HAS_NO_WEB_IDENTITY, HAS_UNTIDY_COUNTRY } from "../database/indexes.ts";
import type { CompanyRow } from "../database/rows.ts";
import { active } from "../database/sql.ts";
import { clean, distinctTexts, firstText, nullableText, parseJsonRecord } from "../database/values.ts";
import { type CustomsLocation, customsLocationResolver } from "../rules/CustomsLocationResolver.ts";

const PARTY_COLUMNS = [
  ["trade_transactions", "importer_company_id"],
  ["trade_transactions", "exporter_company_id"],
  ["shipping_records", "importer_company_id"],
  ["shipping_records", "exporter_company_id"],
] as const;

/**
 * The columns that referred to a duplicate company and now get the company that is kept. `#moveOutreach` moves its
 * profile and mail draft.
 */
const MOVED_REFERENCES = [
  ...PARTY_COLUMNS,
  ["contacts", "company_id"],
  ["source_records", "company_id"],
  ["trade_analysis_snapshots", "company_id"],
  ["followup_activities", "company_id"],
  ["followup_tasks", "company_id"],
  ["lead_customs_candidates", "company_id"],
];

/** The company `c` comes from customs or shipping data. The "+" keeps SQLite from starting with this long list. */
const customsOwnedCondition = `+c.id IN (
  SELECT company_id FROM source_records WHERE source_channel IN ('customs', 'shipping')
  ${PARTY_COLUMNS.map(([table, column]) => `UNION ALL SELECT ${column} FROM ${table}`).join(" ")})`;

/**
 * Repairs companies from customs data, which knows them by name only and has addresses in place of the country. This
 * runs each time the file is opened. So it must be quick, and write nothing if there is nothing to repair: after any
 * write the next backup would be a new snapshot.
 */
export class LeadCustomsDataRepairService {
  readonly #db: CachedStatementDatabase;
  readonly #time: number;

  constructor(db: CachedStatementDatabase, time: number) {
    this.#db = db;
    this.#time = time;
  }

  repair(): void {
    this.#db.transaction(() => {
      this.#repairLocations();
      this.#mergeDuplicates();
    });
  }

  #repairLocations(): void {
    const companies = this.#db.all<CompanyRow>(
      `SELECT * FROM companies c INDEXED BY ix_companies_untidy_country
       WHERE ${HAS_UNTIDY_COUNTRY} AND ${customsOwnedCondition} AND merged_into_id IS NULL`,
    );
    for (const company of companies) {
      const stored = clean(company.country_code);
      if (/^[a-z]{2}$/i.test(stored))
        this.#db.update("companies", company.id, { country_code: stored.toUpperCase() });
      else if (stored) this.#relocate(company, this.#locationEvidence(company.id) || stored);
    }
  }

  #relocate(company: CompanyRow, evidence: string): void {
    const { countryCode, province, city, address } = customsLocationResolver.resolve(evidence);
    this.#db.update("companies", company.id, {
      country_code: countryCode ?? null,
      ...placeOf(company, { province, city, address: address ?? evidence }),
      updated_at: this.#time,
    });
  }

  /** Shipping records may hold a whole address as the country. Returns the most detailed text of the latest ones. */
  #locationEvidence(companyId: number): string | undefined {
    return this.#db
      .all<{ imports: number; raw_json: string | null }>(
        `SELECT importer_company_id IS ?1 AS imports, raw_json FROM shipping_records
         WHERE importer_company_id = ?1 OR exporter_company_id = ?1 ORDER BY last_seen_at DESC, id DESC LIMIT 20`,
        companyId,
      )
      .map(({ imports, raw_json }) =>
        firstText(
          parseJsonRecord(raw_json),
          imports ? ["Country_of_Importers"] : ["Country_of_Exporters", "Sales_Country"],
        ),
      )
      .sort((a, b) => locationScore(b) - locationScore(a))[0];
  }

  #mergeDuplicates(): void {
    const withoutWeb = "companies c INDEXED BY ix_companies_without_web";
    const hasNoWeb = `${HAS_NO_WEB_IDENTITY} AND ${active("c")}`;
    const namesakes = this.#db.all<CompanyRow>(
      `SELECT c.* FROM (SELECT normalized_name FROM ${withoutWeb} WHERE ${hasNoWeb} GROUP BY 1 HAVING count(*) > 1)
       CROSS JOIN ${withoutWeb} USING (normalized_name)
       WHERE ${hasNoWeb} AND trim(normalized_name) <> '' AND ${customsOwnedCondition} ORDER BY c.id`,
    );
    for (const members of Map.groupBy(namesakes, (company) => company.normalized_name).values()) {
      const countries = distinctTexts(members.map((company) => company.country_code?.toUpperCase()));
      if (members.length < 2 || countries.length > 1) continue;
      const keptId = this.#choosePrimary(members);
      for (const duplicate of members) if (duplicate.id !== keptId) this.#mergeCompany(keptId, duplicate);
      this.#refreshCounters(keptId);
    }
  }

  #choosePrimary(members: CompanyRow[]): number {
    const rank = ({ id, country_code }: CompanyRow) =>
      (clean(country_code).length === 2 ? 2 : 0) +
      Math.sign(this.#db.count("source_records WHERE company_id = ?", id));
    return members.reduce((best, company) => (rank(company) > rank(best) ? company : best)).id;
  }

  #mergeCompany(keptId: number, duplicate: CompanyRow): void {
    const db = this.#db;
    const kept = db.one<CompanyRow>("SELECT * FROM companies WHERE id = ?", keptId);
    // The user may have set the status and the follow-up dates at the duplicate, which is no longer shown. So the kept
    // company takes them over. Neither company is "archived" at this point: those are in the trash.
    db.update("companies", keptId, {
      ...placeOf(kept, duplicate),
      lifecycle_status:
        kept.lifecycle_status === "candidate" ? duplicate.lifecycle_status : kept.lifecycle_status,
      last_followup_at: kept.last_followup_at || duplicate.last_followup_at,
      next_followup_at: kept.next_followup_at || duplicate.next_followup_at,
    });
    for (const [table, column] of MOVED_REFERENCES) {
      db.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, keptId, duplicate.id);
    }
    for (const table of ["entity_channels", "lead_selection_items"]) {
      db.run(`UPDATE OR IGNORE ${table} SET company_id = ? WHERE company_id = ?`, keptId, duplicate.id);
      db.run(`DELETE FROM ${table} WHERE company_id = ?`, duplicate.id);
    }
    this.#moveOutreach(keptId, duplicate.id);
    db.update("companies", duplicate.id, { merged_into_id: keptId, updated_at: this.#time });
  }

  /** A company has one profile and one mail draft. If the kept company has its own, the duplicate's is not moved. */
  #moveOutreach(keptId: number, duplicateId: number): void {
    for (const table of ["lead_enriched_company_profiles", "lead_auto_development_drafts"]) {
      this.#db.run(`UPDATE OR IGNORE ${table} SET company_id = ? WHERE company_id = ?`, keptId, duplicateId);
    }
    // A draft and its outreach job must name the same company, or the draft could never be marked as sent.
    this.#db.run(
      `UPDATE lead_auto_development_jobs SET company_id = ?1
       WHERE company_id = ?2 AND id IN (SELECT job_id FROM lead_auto_development_drafts WHERE company_id = ?1)`,
      keptId,
      duplicateId,
    );
  }

  #refreshCounters(id: number): void {
    const db = this.#db;
    db.update("companies", id, {
      contact_count: db.count("contacts WHERE company_id = ? AND merged_into_id IS NULL", id),
      source_count: db.count("source_records WHERE company_id = ?", id),
      followup_count: db.count("followup_activities WHERE company_id = ?", id),
      updated_at: this.#time,
    });
  }
}

/** The company's own location, with what is missing taken from `other`. */
function placeOf(company: CompanyRow, other: CustomsLocation | CompanyRow) {
  return {
    province: nullableText(company.province) ?? nullableText(other.province),
    city: nullableText(company.city) ?? nullableText(other.city),
    address: nullableText(company.address) ?? nullableText(other.address),
  };
}

function locationScore(text: string): number {
  const { countryCode, province, city, address = "" } = customsLocationResolver.resolve(text);
  return (countryCode ? 8 : 0) + (province ? 4 : 0) + (city ? 4 : 0) + Math.min(address.length, 200) / 200;
}
