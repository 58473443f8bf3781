// What moving to the trash, restoring and deleting for good do to the tables. The caller holds the transaction. A
// company or search batch that is found again leaves the trash by itself, and its cleanup job no longer affects it.
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { OUT_OF_TRASH } from "../database/sql.ts";
import { SearchTaskWriter } from "../ingest/SearchTaskWriter.ts";

/** The stored reason for companies in the trash that an earlier release had marked "archived". */
export const ARCHIVED_REASON = "历史归档状态迁移（实际移入回收站）";

export interface TrashItem {
  entityKind: "company" | "task";
  entityId: number;
  publicId: string;
  reason: string;
}

interface TouchedBatch {
  id: number;
  updated_at: number;
}

/**
 * The search batches that found the companies of this cleanup job. Restoring or deleting removes the job's id from the
 * companies, so ask before that.
 */
function batchesOf(db: CachedStatementDatabase, jobId: string): TouchedBatch[] {
  return db.all<TouchedBatch>(
    `SELECT id, updated_at FROM lead_search_tasks WHERE id IN (
       SELECT r.task_id FROM source_records s JOIN discovery_runs r ON r.id = s.run_id
       WHERE s.company_id IN (SELECT id FROM companies WHERE cleanup_job_id = ?))`,
    jobId,
  );
}

/** Counts the companies of these search batches again, without those in the trash. */
function recount(db: CachedStatementDatabase, batches: TouchedBatch[]): void {
  const tasks = new SearchTaskWriter(db);
  for (const { id, updated_at } of batches) tasks.recount(id, updated_at);
}

export function moveToTrash(
  db: CachedStatementDatabase,
  job: { publicId: string; rules: string[]; time: number },
  items: TrashItem[],
): void {
  const companies = items.filter((item) => item.entityKind === "company").length;
  const jobId = db.insert("lead_cleanup_jobs", {
    public_id: job.publicId,
    rules_json: JSON.stringify(job.rules),
    affected_companies: companies,
    affected_tasks: items.length - companies,
    status: "completed",
    created_at: job.time,
  });
  for (const { entityKind, entityId, publicId, reason } of items) {
    db.insert("lead_cleanup_job_items", {
      job_id: jobId,
      entity_kind: entityKind,
      entity_id: entityId,
      entity_public_id: publicId,
      reason,
      created_at: job.time,
    });
    db.run(
      `UPDATE ${entityKind === "company" ? "companies" : "lead_search_tasks"}
       SET deleted_at = ?1, updated_at = ?1, deletion_reason = ?, cleanup_job_id = ?
       WHERE id = ? AND deleted_at IS NULL`,
      job.time,
      reason,
      job.publicId,
      entityId,
    );
  }
  recount(db, batchesOf(db, job.publicId));
}

export function restoreFromTrash(db: CachedStatementDatabase, jobId: string, time: number): void {
  const batches = batchesOf(db, jobId);
  db.run(
    `UPDATE companies SET ${OUT_OF_TRASH}, updated_at = ?,
       lifecycle_status = iif(deletion_reason = ?, 'candidate', lifecycle_status)
     WHERE cleanup_job_id = ?`,
    time,
    ARCHIVED_REASON,
    jobId,
  );
  db.run(
    `UPDATE lead_search_tasks SET ${OUT_OF_TRASH}, updated_at = ? WHERE cleanup_job_id = ?`,
    time,
    jobId,
  );
  db.run(
    "UPDATE lead_cleanup_jobs SET status = 'restored', restored_at = ? WHERE public_id = ?",
    time,
    jobId,
  );
  recount(db, batches);
}

const COMPANIES = "(SELECT id FROM companies WHERE cleanup_job_id = ?1 AND deleted_at IS NOT NULL)";
const CONTACTS = `(SELECT id FROM contacts WHERE company_id IN ${COMPANIES})`;
const TASKS = "(SELECT id FROM lead_search_tasks WHERE cleanup_job_id = ?1 AND deleted_at IS NOT NULL)";
const RUNS = `(SELECT id FROM discovery_runs WHERE task_id IN ${TASKS})`;

const detach = (table: string, column: string, ids: string) =>
  `UPDATE ${table} SET ${column} = NULL WHERE ${column} IN ${ids}`;

const PURGE = [
  `UPDATE source_records SET company_id = NULL, contact_id = NULL
   WHERE company_id IN ${COMPANIES} OR contact_id IN ${CONTACTS}`,
  detach("trade_transactions", "importer_company_id", COMPANIES),
  detach("trade_transactions", "exporter_company_id", COMPANIES),
  detach("shipping_records", "importer_company_id", COMPANIES),
  detach("shipping_records", "exporter_company_id", COMPANIES),
  detach("trade_analysis_snapshots", "company_id", COMPANIES),
  detach("companies", "merged_into_id", COMPANIES),
  detach("contacts", "merged_into_id", CONTACTS),
  detach("lead_search_tasks", "merged_into_id", TASKS),
  // The foreign keys also delete the rows that belong to a company or to a run, such as contacts.
  `DELETE FROM companies WHERE id IN ${COMPANIES}`,
  // A search run that has lost its batch would get a new batch when the database is next opened, so it is deleted too.
  `DELETE FROM discovery_runs WHERE id IN ${RUNS}`,
  `DELETE FROM lead_search_tasks WHERE id IN ${TASKS}`,
  "UPDATE lead_cleanup_jobs SET status = 'purged' WHERE public_id = ?1",
];

export function purgeFromTrash(db: CachedStatementDatabase, jobId: string): void {
  const batches = batchesOf(db, jobId);
  for (const statement of PURGE) db.run(statement, jobId);
  recount(db, batches);
}
