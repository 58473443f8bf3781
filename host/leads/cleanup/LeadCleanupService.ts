import { randomUUID } from "node:crypto";
import type {
  ExecutedLeadCleanupJob,
  LeadCleanupJob,
  LeadCleanupPreview,
  LeadCleanupRequest,
} from "../../../shared/leads/cleanup.ts";
import { log } from "../../log.ts";
import { type CachedStatementDatabase, openLeadConnection } from "../database/CachedStatementDatabase.ts";
import { type Clock, clampedInteger, parseJsonStrings } from "../database/values.ts";
import { CLEANUP_STRATEGIES } from "./cleanupStrategies.ts";
import type { LeadCleanupContext } from "./LeadCleanupStrategy.ts";
import { moveToTrash, purgeFromTrash, restoreFromTrash, type TrashItem } from "./trash.ts";

const NAMES_OF_JOB = 3;

const JOBS = `
  SELECT public_id AS id, rules_json AS rules, affected_companies AS affectedCompanies,
    affected_tasks AS affectedTasks, iif(status IN ('restored', 'purged'), status, 'completed') AS status,
    created_at AS createdAt, restored_at AS restoredAt,
    (SELECT json_group_array(name) FROM (
       SELECT c.name FROM lead_cleanup_job_items item JOIN companies c ON c.id = item.entity_id
       WHERE item.job_id = job.id AND item.entity_kind = 'company' LIMIT ${NAMES_OF_JOB})) AS names
  FROM lead_cleanup_jobs job`;

type JobRow = Omit<LeadCleanupJob, "rules" | "names"> & { rules: string; names: string };

/** The cleanup rules and the trash, on their own connection. `LeadDatabase` must have brought the file up to date. */
export class LeadCleanupService {
  readonly #db: CachedStatementDatabase;
  readonly #now: Clock;

  constructor(databasePath: string, now: Clock = Date.now) {
    this.#db = openLeadConnection(databasePath);
    this.#now = now;
  }

  preview(staleDays?: number): LeadCleanupPreview {
    const context = this.#context(staleDays);
    const rules = CLEANUP_STRATEGIES.filter(({ rule }) => rule !== "selected").map((strategy) => {
      const { rule, label, description, risk } = strategy;
      const found = strategy.find(this.#db, context);
      const samples = found.slice(0, 5).map(({ publicId, name, detail }) => ({ id: publicId, name, detail }));
      return { rule, label, description, risk, count: found.length, samples };
    });
    return {
      generatedAt: context.now,
      staleDays: context.staleDays,
      trashCompanies: this.#db.count("companies WHERE deleted_at IS NOT NULL"),
      trashTasks: this.#db.count("lead_search_tasks WHERE deleted_at IS NOT NULL AND merged_into_id IS NULL"),
      rules,
      recentJobs: this.#db
        .all<JobRow>(
          `${JOBS} WHERE status NOT IN ('restored', 'purged')
             OR job.id IN (SELECT id FROM lead_cleanup_jobs ORDER BY created_at DESC, id DESC LIMIT 10)
           ORDER BY job.created_at DESC, job.id DESC`,
        )
        .map(mapJob),
    };
  }

  /**
   * Moves everything that the rules find to the trash, as one job. If several rules find the same company or search
   * batch, the first of these rules is stored as the reason.
   */
  execute(request: Pick<LeadCleanupRequest, "rules" | "staleDays" | "companyIds">): ExecutedLeadCleanupJob {
    const strategies = [...new Set(request.rules)].flatMap((name) =>
      CLEANUP_STRATEGIES.filter(({ rule }) => rule === name),
    );
    if (strategies.length === 0) throw new Error("At least one cleanup rule is required");
    const context = this.#context(request.staleDays, request.companyIds);
    const items = new Map<string, TrashItem>();
    for (const { find, entityKind, label } of strategies) {
      for (const { entityId, publicId } of find(this.#db, context)) {
        const key = `${entityKind}:${entityId}`;
        if (!items.has(key)) items.set(key, { entityKind, entityId, publicId, reason: label });
      }
    }
    const newJob = { publicId: randomUUID(), rules: strategies.map(({ rule }) => rule), time: context.now };
    this.#db.transaction(() => moveToTrash(this.#db, newJob, [...items.values()]));
    this.#optimize();
    const job = this.#job(newJob.publicId);
    const moved = `已将 ${job.affectedCompanies} 家企业、${job.affectedTasks} 个搜索任务移入回收站`;
    return { ...job, message: items.size > 0 ? moved : "没有发现符合条件的数据" };
  }

  restore(jobId: string): LeadCleanupJob {
    const { status } = this.#job(jobId);
    if (status === "purged") throw new Error("Cleanup job has been permanently deleted");
    if (status === "completed") this.#db.transaction(() => restoreFromTrash(this.#db, jobId, this.#now()));
    return this.#job(jobId);
  }

  purge(jobId: string): LeadCleanupJob {
    const { status } = this.#job(jobId);
    if (status === "restored") throw new Error("Restored cleanup job cannot be permanently deleted");
    if (status === "completed") {
      this.#db.transaction(() => purgeFromTrash(this.#db, jobId));
      this.#optimize();
    }
    return this.#job(jobId);
  }

  history(limit?: number): LeadCleanupJob[] {
    const sql = `${JOBS} ORDER BY job.created_at DESC, job.id DESC LIMIT ?`;
    return this.#db.all<JobRow>(sql, clampedInteger(limit, 1, 100, 20)).map(mapJob);
  }

  close(): void {
    this.#db.close();
  }

  #job(jobId: string): LeadCleanupJob {
    const row = this.#db.get<JobRow>(`${JOBS} WHERE public_id = ?`, jobId);
    if (!row) throw new Error("Cleanup job not found");
    return mapJob(row);
  }

  #context(staleDays: number | undefined, companyIds: string[] = []): LeadCleanupContext {
    return { now: this.#now(), staleDays: clampedInteger(staleDays, 30, 3650, 180), companyIds };
  }

  /** Errors are only logged: the cleanup job is committed, and must not count as failed for want of new statistics. */
  #optimize(): void {
    try {
      this.#db.exec("PRAGMA optimize");
    } catch (error) {
      log("leads", "Could not renew the query statistics:", error);
    }
  }
}

function mapJob(row: JobRow): LeadCleanupJob {
  return { ...row, rules: parseJsonStrings(row.rules), names: parseJsonStrings(row.names) };
}
