import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { parseJsonRecord } from "../database/values.ts";
import { metadataColumns, SearchTaskWriter } from "../ingest/SearchTaskWriter.ts";
import { SearchMetadataExtractor } from "../rules/SearchMetadataExtractor.ts";
import { backfillConversationProvenance } from "./backfillConversationProvenance.ts";
import { schemaVersion, upgradeTo } from "./schemaVersion.ts";

interface RunRow {
  id: number;
  public_id: string;
  tool_name: string;
  query_json: string | null;
  status: string;
  company_count: number;
  contact_count: number;
  trade_count: number;
  started_at: number;
  completed_at: number | null;
}

/**
 * Upgrades a file to version 6, in which every search run belongs to a batch, and a batch knows the turn of the
 * conversation that started it.
 */
export function migrateSearchTasks(db: CachedStatementDatabase): void {
  const work = () => {
    makeBatchesForLoneRuns(db);
    backfillConversationProvenance(db);
  };
  if (schemaVersion(db) < 6) upgradeTo(db, 6, work);
  // An earlier release may have been used again since the upgrade, and have added runs without a search batch.
  else if (db.count("discovery_runs WHERE task_id IS NULL") > 0) db.transaction(work);
}

function makeBatchesForLoneRuns(db: CachedStatementDatabase): void {
  const runs = db.all<RunRow>("SELECT * FROM discovery_runs WHERE task_id IS NULL ORDER BY id");
  if (runs.length === 0) return;
  const metadata = new SearchMetadataExtractor();
  for (const run of runs) {
    const { public_id, status, company_count, contact_count, trade_count, started_at, completed_at } = run;
    const taskId = db.insert("lead_search_tasks", {
      public_id,
      task_key: `legacy:${public_id}`,
      ...metadataColumns(metadata.extract(run.tool_name, parseJsonRecord(run.query_json))),
      status,
      run_count: 1,
      company_count,
      contact_count,
      trade_count,
      started_at,
      completed_at,
      updated_at: completed_at ?? started_at,
    });
    db.update("discovery_runs", run.id, { task_id: taskId });
  }
  const tasks = new SearchTaskWriter(db);
  for (const taskId of db.column<number>("SELECT id FROM lead_search_tasks")) tasks.inferTaskRegion(taskId);
}
