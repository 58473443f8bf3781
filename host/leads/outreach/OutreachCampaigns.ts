import { randomUUID } from "node:crypto";
import type {
  OutreachCampaign,
  OutreachCampaignAction,
  OutreachJob,
  OutreachJobStatus,
  OutreachSendMode,
} from "../../../shared/leads/outreach.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { Clock } from "../database/values.ts";
import { fileSentMails } from "./fileSentMails.ts";
import { JOB_RECORDS, SEND_MODE } from "./outreachSql.ts";

const RANDOM_UUID = `lower(hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2)
  || '-' || substr('89ab', 1 + (random() & 3), 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6)))`;

/**
 * For each action, the SQL that changes the campaign and its jobs: what to set, and the condition on the present
 * status. `?1` is the time.
 */
const CHANGES: Record<
  OutreachCampaignAction | "retry",
  Record<"campaign" | "jobs", [string, string] | null>
> = {
  pause: {
    campaign: ["status = 'paused'", "status IN ('queued', 'running')"],
    jobs: ["status = 'queued', conversation_id = NULL, started_at = NULL", "status = 'running'"],
  },
  resume: { campaign: ["status = 'queued'", "status = 'paused'"], jobs: null },
  cancel: {
    campaign: ["status = 'cancelled'", "status IN ('queued', 'running', 'paused')"],
    jobs: ["status = 'cancelled', completed_at = ?1", "status IN ('queued', 'running')"],
  },
  retry: {
    campaign: ["status = 'queued'", "true"],
    jobs: ["status = 'queued', error_message = NULL, completed_at = NULL", "status = 'failed'"],
  },
};

/** An outreach campaign has one job for each company of a selection. */
export class OutreachCampaigns {
  readonly #db: CachedStatementDatabase;
  readonly #now: Clock;

  constructor(db: CachedStatementDatabase, now: Clock) {
    this.#db = db;
    this.#now = now;
  }

  /**
   * With a `conversationId`, the jobs belong to that conversation from the start, so that the send policy checks even
   * its first mail.
   */
  create(selectionId: string, sendMode: OutreachSendMode, conversationId?: string): OutreachCampaign {
    const db = this.#db;
    const selection = db.get<{ id: number; title: string | null }>(
      "SELECT id, title FROM lead_selection_sets WHERE public_id = ?",
      selectionId,
    );
    if (!selection) throw new Error("Selection not found");
    const companyIds = db.column<number>(
      "SELECT company_id FROM lead_selection_items WHERE selection_id = ?",
      selection.id,
    );
    const [publicId, now] = [randomUUID(), this.#now()];
    db.transaction(() => {
      fileSentMails(db, companyIds, now);
      const campaignId = db.insert("lead_auto_development_campaigns", {
        public_id: publicId,
        selection_id: selection.id,
        title: selection.title || "客户自动开发",
        status: "queued",
        send_mode: sendMode,
        created_at: now,
        updated_at: now,
      });
      db.run(
        `INSERT INTO lead_auto_development_jobs
           (public_id, campaign_id, company_id, conversation_id, status, attempt, updated_at)
         SELECT ${RANDOM_UUID}, ?, company_id, ?, 'queued', 0, ? FROM lead_selection_items WHERE selection_id = ?`,
        campaignId,
        conversationId ?? null,
        now,
        selection.id,
      );
    });
    return this.get(publicId) as OutreachCampaign;
  }

  get(publicId: string): OutreachCampaign | null {
    const campaign = this.#db.get<
      Pick<
        OutreachCampaign,
        "id" | "selectionId" | "title" | "status" | "sendMode" | "createdAt" | "updatedAt"
      >
    >(
      `SELECT g.public_id AS id, s.public_id AS selectionId, g.title, g.status, ${SEND_MODE} AS sendMode,
         g.created_at AS createdAt, g.updated_at AS updatedAt
       FROM lead_auto_development_campaigns g JOIN lead_selection_sets s ON s.id = g.selection_id
       WHERE g.public_id = ?`,
      publicId,
    );
    if (!campaign) return null;
    const jobs = this.#db.all<OutreachJob>(`${JOB_RECORDS} WHERE g.public_id = ? ORDER BY j.id`, publicId);
    const count = (status: OutreachJobStatus) => jobs.filter((job) => job.status === status).length;
    return {
      ...campaign,
      total: jobs.length,
      queued: count("queued"),
      running: count("running"),
      completed: count("completed"),
      needsReview: count("needs_review"),
      failed: count("failed"),
      jobs,
    };
  }

  /** If an action doesn't fit the campaign's status, the status stays as it is. That is no error. */
  apply(publicId: string, action: keyof typeof CHANGES): OutreachCampaign {
    const db = this.#db;
    const [campaignId] = db.column<number>(
      "SELECT id FROM lead_auto_development_campaigns WHERE public_id = ?",
      publicId,
    );
    if (campaignId === undefined) throw new Error("Campaign not found");
    const now = this.#now();
    const change = (table: string, idColumn: string, [set, where]: [string, string]) =>
      db.run(
        `UPDATE ${table} SET ${set}, updated_at = ?1 WHERE ${idColumn} = ?2 AND ${where}`,
        now,
        campaignId,
      );
    const { campaign, jobs } = CHANGES[action];
    db.transaction(() => {
      if (campaign) change("lead_auto_development_campaigns", "id", campaign);
      if (jobs) change("lead_auto_development_jobs", "campaign_id", jobs);
    });
    return this.get(publicId) as OutreachCampaign;
  }
}
