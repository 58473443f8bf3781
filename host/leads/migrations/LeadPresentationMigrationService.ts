import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { firstText, nullableText, parseJsonRecord } from "../database/values.ts";
import { MapLocationResolver } from "../rules/MapLocationResolver.ts";
import { upgradeTo } from "./schemaVersion.ts";

const INTRODUCTION_FIELDS = ["occupation", "headline", "summary", "description", "about", "bio"];

/** Upgrades a file to version 8: takes companies' locations and contacts' introductions from the raw records. */
export class LeadPresentationMigrationService {
  readonly #db: CachedStatementDatabase;
  readonly #locations = new MapLocationResolver();

  constructor(db: CachedStatementDatabase) {
    this.#db = db;
  }

  migrate(): void {
    upgradeTo(this.#db, 8, () => {
      this.#backfillMapLocations();
      this.#backfillContactIntroductions();
    });
  }

  #backfillMapLocations(): void {
    const companies = this.#withNewestRecord(
      "companies owner WHERE ifnull(country_code, '') = '' OR ifnull(city, '') = ''",
      "company_id = owner.id AND source_channel = 'map'",
    );
    for (const { id, record } of companies) {
      const { countryCode, province, city } = this.#locations.resolve(record);
      const fillGaps = ["country_code", "province", "city"].map(
        (column) => `${column} = coalesce(nullif(${column}, ''), ?, ${column})`,
      );
      const values = [countryCode, province, city].map(nullableText);
      this.#db.run(`UPDATE companies SET ${fillGaps.join(", ")} WHERE id = ?`, ...values, id);
    }
  }

  #backfillContactIntroductions(): void {
    const contacts = this.#withNewestRecord(
      "contacts owner WHERE ifnull(occupation, '') = ''",
      "contact_id = owner.id",
    );
    for (const { id, record } of contacts) {
      this.#db.update("contacts", id, { occupation: firstText(record, INTRODUCTION_FIELDS) || null });
    }
  }

  /**
   * Finds the newest source record of each company or contact that `owners` selects, and leaves out those without one.
   * `isTheirs` is the SQL condition on these records.
   */
  #withNewestRecord(owners: string, isTheirs: string) {
    return this.#db
      .all<{ id: number; payload: string }>(
        `SELECT * FROM (
           SELECT id, (SELECT payload_json FROM source_records s WHERE ${isTheirs}
                       ORDER BY s.observed_at DESC, s.id DESC LIMIT 1) AS payload
           FROM ${owners})
         WHERE payload IS NOT NULL`,
      )
      .map(({ id, payload }) => ({ id, record: parseJsonRecord(payload) }));
  }
}
