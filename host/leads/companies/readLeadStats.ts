import type { LeadStats } from "../../../shared/leads/stats.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { active } from "../database/sql.ts";
import { IS_LISTED_BATCH } from "./SearchTaskList.ts";

/** Leaves out the few trashed or merged companies, which is far cheaper than a join with all the active ones. */
const OF_ACTIVE_COMPANY = `company_id NOT IN (
  SELECT id FROM companies WHERE deleted_at IS NOT NULL
  UNION ALL SELECT id FROM companies WHERE merged_into_id IS NOT NULL)`;

export function readLeadStats(db: CachedStatementDatabase, now: number): LeadStats {
  return {
    ...db.one<Pick<LeadStats, "companies" | "candidates" | "following">>(
      `SELECT count(*) AS companies,
         count(*) FILTER (WHERE lifecycle_status = 'candidate') AS candidates,
         count(*) FILTER (WHERE lifecycle_status IN ('following', 'qualified', 'quoted')) AS following
       FROM companies c WHERE ${active("c")}`,
    ),
    contacts: db.count(`contacts WHERE merged_into_id IS NULL AND ${OF_ACTIVE_COMPANY}`),
    dueFollowups: db.count(
      `followup_tasks WHERE status = 'pending' AND due_at <= ? AND ${OF_ACTIVE_COMPANY}`,
      now,
    ),
    discoveryRuns: db.count("discovery_runs"),
    batches: db.count(`lead_search_tasks t WHERE ${IS_LISTED_BATCH}`),
    sourceDistribution: db.all(
      `SELECT source_channel AS source, count(DISTINCT company_id) AS count FROM source_records
       WHERE ${OF_ACTIVE_COMPANY} GROUP BY source_channel HAVING count > 0 ORDER BY count DESC LIMIT 10`,
    ),
    countryDistribution: db.all(
      `SELECT ifnull(nullif(country_code, ''), 'unknown') AS country, count(*) AS count
       FROM companies c WHERE ${active("c")} GROUP BY 1 ORDER BY count DESC`,
    ),
  };
}
