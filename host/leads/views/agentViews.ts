// The views through which the agent's SQL sees the leads. They show only active rows, under their public ids.
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { MAIN_CHANNEL_COLUMNS } from "../database/channelSql.ts";
import { active } from "../database/sql.ts";

/** What the triggers of the writable views call. It exists only on a connection passed to `enableViewWrites`. */
export const WRITE_FUNCTION = "agent_lead_write";

const COMPANY_COLUMNS = `c.public_id AS company_id, c.name, c.country_code, c.province, c.city, c.address,
  c.website_url, c.primary_domain, c.industry, c.description, c.lifecycle_status, ${MAIN_CHANNEL_COLUMNS},
  c.next_followup_at, c.created_at, c.updated_at`;

const WRITABLE_VIEWS = {
  agent_lead_companies: `SELECT ${COMPANY_COLUMNS} FROM companies c WHERE ${active("c")}`,
  agent_lead_contacts: `
    SELECT p.public_id AS contact_id, c.public_id AS company_id, p.full_name AS name, p.position, p.department
    FROM contacts p JOIN companies c ON c.id = p.company_id
    WHERE ${active("c")} AND p.merged_into_id IS NULL`,
  agent_lead_channels: `
    SELECT c.public_id AS company_id, p.public_id AS contact_id, ch.namespace, ch.kind,
      ch.raw_value COLLATE NOCASE AS value, ch.is_verified
    FROM entity_channels ch JOIN companies c ON c.id = ch.company_id LEFT JOIN contacts p ON p.id = ch.contact_id
    WHERE ${active("c")} AND p.merged_into_id IS NULL`,
  agent_lead_followups: `
    SELECT a.public_id AS followup_id, c.public_id AS company_id, p.public_id AS contact_id, a.activity_type,
      a.direction, a.result, a.summary, a.next_action, a.occurred_at,
      (SELECT max(due_at) FROM followup_tasks WHERE activity_id = a.id) AS next_followup_at
    FROM followup_activities a JOIN companies c ON c.id = a.company_id LEFT JOIN contacts p ON p.id = a.contact_id
    WHERE ${active("c")}`,
  agent_lead_customs_candidates: `
    SELECT k.public_id AS candidate_id, t.public_id AS task_id, r.public_id AS run_id, k.company_name, k.role,
      k.country_code, k.province, k.city, k.address, k.status, c.public_id AS company_id
    FROM lead_customs_candidates k JOIN discovery_runs r ON r.id = k.run_id
    JOIN lead_search_tasks t ON t.id = r.task_id LEFT JOIN companies c ON c.id = k.company_id AND ${active("c")}
    WHERE ${active("t")}`,
};

const READ_ONLY_VIEWS = {
  agent_lead_tasks: `
    SELECT t.public_id AS task_id, t.title, t.user_request, t.keyword_text AS keywords, t.region_label AS region,
      t.status, t.run_count, t.company_count, t.contact_count, t.trade_count, t.conversation_id, t.started_at
    FROM lead_search_tasks t WHERE ${active("t")}`,
  // Each company is listed once, for its first record in the search batch. DISTINCT would do the same, but then no
  // condition of the agent's query could use an index.
  agent_lead_task_companies: `
    SELECT t.public_id AS task_id, ${COMPANY_COLUMNS}
    FROM lead_search_tasks t JOIN discovery_runs r ON r.task_id = t.id JOIN source_records s ON s.run_id = r.id
    JOIN companies c ON c.id = s.company_id
    WHERE ${active("t")} AND ${active("c")} AND NOT EXISTS (
      SELECT 1 FROM source_records earlier CROSS JOIN discovery_runs its_run ON its_run.id = earlier.run_id
      WHERE earlier.company_id = s.company_id AND earlier.id < s.id AND its_run.task_id = r.task_id)`,
  agent_lead_selection_companies: `
    SELECT s.public_id AS selection_id, ${COMPANY_COLUMNS}
    FROM lead_selection_sets s JOIN lead_selection_items i ON i.selection_id = s.id
    JOIN companies c ON c.id = i.company_id WHERE ${active("c")}`,
  agent_lead_sources: `
    SELECT c.public_id AS company_id, p.public_id AS contact_id, t.public_id AS task_id, s.source_channel,
      r.tool_name, s.payload_json, s.observed_at
    FROM source_records s JOIN companies c ON c.id = s.company_id JOIN discovery_runs r ON r.id = s.run_id
    LEFT JOIN contacts p ON p.id = s.contact_id LEFT JOIN lead_search_tasks t ON t.id = r.task_id
    WHERE ${active("c")}`,
};

export type WritableView = keyof typeof WRITABLE_VIEWS;

export function isWritableView(name: string): name is WritableView {
  return Object.hasOwn(WRITABLE_VIEWS, name);
}

/** Recreates only views and triggers whose text has changed. So opening a file that is up to date writes nothing. */
export function createAgentViews(db: CachedStatementDatabase): void {
  const ensure = (type: "VIEW" | "TRIGGER", name: string, definition: string) => {
    const sql = `CREATE ${type} ${name} ${definition}`;
    if (db.count("sqlite_schema WHERE name = ? AND sql = ?", name, sql) > 0) return;
    db.exec(`DROP ${type} IF EXISTS ${name}; ${sql}`);
  };
  db.transaction(() => {
    for (const [view, select] of Object.entries({ ...WRITABLE_VIEWS, ...READ_ONLY_VIEWS })) {
      ensure("VIEW", view, `AS ${select}`);
    }
    for (const view of Object.keys(WRITABLE_VIEWS)) {
      const columns = db.column<string>("SELECT name FROM pragma_table_info(?)", view);
      const row = (alias: string) =>
        `json_object(${columns.map((name) => `'${name}', ${alias}.${name}`).join(", ")})`;
      const call = (before: string) =>
        `ON ${view} BEGIN SELECT ${WRITE_FUNCTION}('${view}', ${row("new")}, ${before}); END`;
      ensure("TRIGGER", `${view}_insert`, `INSTEAD OF INSERT ${call("NULL")}`);
      ensure("TRIGGER", `${view}_update`, `INSTEAD OF UPDATE ${call(row("old"))}`);
    }
  });
}
