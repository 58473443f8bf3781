import { randomUUID } from "node:crypto";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { BOUND_LIST } from "../database/sql.ts";
import { OUTREACH_MAIL } from "./outreachSql.ts";

interface SentMail {
  companyId: number;
  recipient: string | null;
  subject: string;
  body: string;
  sentAt: number;
  result: string | null;
}

/**
 * Adds the sent mails of these companies to their follow-ups, each once. A draft can be changed or replaced after it
 * was sent, and whoever writes the next mail must know what the company has read. The caller holds the transaction.
 */
export function fileSentMails(db: CachedStatementDatabase, companyIds: number[], now: number): void {
  const mails = db.all<SentMail>(
    `SELECT company_id AS companyId, recipient_email AS recipient, subject, body, sent_at AS sentAt,
       iif(is_unconfirmed, 'unconfirmed', NULL) AS result
     FROM lead_auto_development_drafts d
     WHERE status = 'sent' AND sent_at IS NOT NULL AND company_id IN ${BOUND_LIST} AND NOT EXISTS (
       SELECT 1 FROM followup_activities
       WHERE company_id = d.company_id AND occurred_at = d.sent_at AND activity_type = '${OUTREACH_MAIL}')`,
    JSON.stringify(companyIds),
  );
  for (const { companyId, recipient, subject, body, sentAt, result } of mails) {
    db.insert("followup_activities", {
      public_id: randomUUID(),
      company_id: companyId,
      activity_type: OUTREACH_MAIL,
      direction: "outbound",
      result,
      summary: `${[recipient, subject].filter(Boolean).join(" · ")}\n\n${body}`,
      occurred_at: sentAt,
      created_at: now,
    });
    db.run(
      `UPDATE companies SET followup_count = followup_count + 1, last_followup_at = max(ifnull(last_followup_at, 0), ?)
       WHERE id = ?`,
      sentAt,
      companyId,
    );
  }
}
