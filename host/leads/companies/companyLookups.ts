import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { CompanyRow } from "../database/rows.ts";
import { active, BOUND_LIST } from "../database/sql.ts";

/** The most companies that one bulk action covers. */
export const BULK_LIMIT = 100_000;

/**
 * The active companies `c` among a bound list of public ids; follows FROM. Left to itself, the planner would
 * walk through all active companies for a handful of ids.
 */
export const ACTIVE_COMPANIES_AMONG = `${BOUND_LIST} chosen CROSS JOIN companies c ON c.public_id = chosen.value
  WHERE ${active("c")}`;

/** A merged company is found too: it still has a history. */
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
