// Adds the columns that a file of an earlier version lacks.
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";

type Columns = Record<string, string>;

const TRASH_COLUMNS = { deleted_at: "INTEGER", deletion_reason: "TEXT", cleanup_job_id: "TEXT" };
const BATCH_REFERENCE = "INTEGER REFERENCES lead_search_tasks (id)";

const ADDED_COLUMNS: Record<string, Columns> = {
  companies: TRASH_COLUMNS,
  lead_search_tasks: { ...TRASH_COLUMNS, merged_into_id: BATCH_REFERENCE },
  discovery_runs: { task_id: BATCH_REFERENCE },
  lead_auto_development_campaigns: {
    send_mode: "TEXT NOT NULL DEFAULT 'review_first'",
    workflow_json: "TEXT NOT NULL DEFAULT '[]'",
  },
  lead_auto_development_drafts: {
    sent_at: "INTEGER",
    is_unconfirmed: "INTEGER NOT NULL DEFAULT 0",
  },
};

const MAP_COLUMNS = {
  latitude: "REAL",
  longitude: "REAL",
  categories: "TEXT",
  rating: "REAL",
  review_count: "INTEGER",
  opening_hours_json: "TEXT",
  map_place_id: "TEXT",
  map_url: "TEXT",
};

export function addMissingColumns(db: CachedStatementDatabase): { mapColumnsAdded: boolean } {
  for (const [table, columns] of Object.entries(ADDED_COLUMNS)) addColumns(db, table, columns);
  return { mapColumnsAdded: addColumns(db, "companies", MAP_COLUMNS) };
}

function addColumns(db: CachedStatementDatabase, table: string, columns: Columns): boolean {
  const present = db.column<string>("SELECT name FROM pragma_table_info(?)", table);
  const missing = Object.entries(columns).filter(([name]) => !present.includes(name));
  for (const [name, definition] of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`);
  return missing.length > 0;
}
