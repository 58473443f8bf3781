import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { CompanyRow } from "../database/rows.ts";
import { active, BOUND_LIST } from "../database/sql.ts";

/** The most companies that one bulk action covers. */
export const BULK_LIMIT = 100_000;

/**
 * SQL that follows FROM: the active companies `c` whose public ids are in a bound list. CROSS JOIN makes SQLite start
 * with the list; otherwise it would walk through all active companies to find a few.
 */
export const ACTIVE_COMPANIES_AMONG = `${BOUND_LIST} chosen CROSS JOIN companies c ON c.public_id = chosen.value
  WHERE ${active("c")}`;

/** Also finds a company that was merged into another, because its history can still be shown. */
export function findCompanyOutsideTrash(
  db: CachedStatementDatabase,
  publicId: string,
): CompanyRow | undefined {
  return db.get("SELECT * FROM companies WHERE public_id = ? AND deleted_at IS NULL", publicId);
}

export function findActiveCompany(db: CachedStatementDatabase, publicId: string): CompanyRow | undefined {
  const company = findCompanyOutsideTrash(db, publicId);
  return company?.merged_into_id === null ? company : undefined;
}
