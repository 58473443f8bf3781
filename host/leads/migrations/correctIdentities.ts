import { ownDomain } from "../../../shared/leads/sharedHosts.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { storedCountry } from "../rules/countries.ts";
import { upgradeTo } from "./schemaVersion.ts";

/**
 * Upgrades a file to version 9. Countries are then stored by their codes, and a region no longer includes the goods
 * that are bought there. A domain that many companies share no longer identifies one of them. No companies are merged
 * or split here, because only the user can tell which are the same.
 */
export function correctIdentities(db: CachedStatementDatabase): void {
  upgradeTo(db, 9, () => {
    for (const table of ["companies", "contacts"]) {
      for (const country of db.column<string>(
        `SELECT DISTINCT country_code FROM ${table} WHERE country_code <> ''`,
      )) {
        const code = storedCountry(country);
        if (code !== country)
          db.run(`UPDATE ${table} SET country_code = ? WHERE country_code = ?`, code, country);
      }
    }
    db.exec(`UPDATE lead_search_tasks SET region_label = substr(region_label, 1, instr(region_label, '的') - 1)
      WHERE instr(region_label, '的') > 1`);
    for (const domain of db.column<string>(
      "SELECT DISTINCT primary_domain FROM companies WHERE primary_domain <> ''",
    )) {
      if (!ownDomain(domain))
        db.run("UPDATE companies SET primary_domain = NULL WHERE primary_domain = ?", domain);
    }
  });
}
