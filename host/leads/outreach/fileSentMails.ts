import { randomUUID } from "node:crypto";
import type { SentMail } from "../../../shared/leads/outreach.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import { CANDIDATE_BECOMES_FOLLOWING } from "../companies/CompanyEdits.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { IS_EMAIL } from "../database/channelSql.ts";
import { MAIL_DOMAIN } from "../database/indexes.ts";
import { BOUND_LIST } from "../database/sql.ts";
import { safeJson } from "../database/values.ts";
import { normalizeChannel } from "../rules/identity.ts";
import { OUTREACH_MAIL } from "./outreachSql.ts";

interface MailedCompany {
  companyId: number;
  /** Whose address it is, where a contact has it. */
  contactId: number | null;
}

/** Those that have one of these addresses, or another one at the same company's domain. */
export function companiesAt(db: CachedStatementDatabase, recipients: string[]): MailedCompany[] {
  const domains = JSON.stringify(recipients.flatMap(companyDomainsOf));
  return db.all(
    `SELECT company_id AS companyId, max(contact_id) AS contactId FROM (
       SELECT company_id, contact_id FROM entity_channels ch WHERE ${IS_EMAIL} AND normalized_value IN ${BOUND_LIST}
       UNION ALL SELECT id, NULL FROM companies WHERE primary_domain IN ${BOUND_LIST}
       UNION ALL SELECT company_id, NULL FROM entity_channels ch
       WHERE ${IS_EMAIL} AND ${MAIL_DOMAIN} IN ${BOUND_LIST})
     WHERE company_id IN (SELECT id FROM companies WHERE merged_into_id IS NULL) GROUP BY 1`,
    JSON.stringify(recipients.map((address) => normalizeChannel("email", address))),
    domains,
    domains,
  );
}

/**
 * Notes a mail among the follow-ups of each company that it went to: whoever writes the next one must know what the
 * company has read. The caller holds the transaction.
 */
export function fileSentMail(
  db: CachedStatementDatabase,
  { recipients, subject, text, sentAt, isUnconfirmed }: Omit<SentMail, "draft">,
  companies: MailedCompany[],
  now: number,
): void {
  for (const { companyId, contactId } of companies) {
    const [known] = db.column(
      `SELECT 1 FROM followup_activities WHERE company_id = ? AND occurred_at = ? AND activity_type = '${OUTREACH_MAIL}'`,
      companyId,
      sentAt,
    );
    if (known) continue;
    db.insert("followup_activities", {
      public_id: randomUUID(),
      company_id: companyId,
      contact_id: contactId,
      activity_type: OUTREACH_MAIL,
      direction: "outbound",
      result: isUnconfirmed ? "unconfirmed" : null,
      summary: `${[...recipients, subject].join(" · ")}\n\n${text}`,
      occurred_at: sentAt,
      created_at: now,
    });
    db.run(
      `UPDATE companies SET followup_count = followup_count + 1, ${CANDIDATE_BECOMES_FOLLOWING},
         last_followup_at = max(ifnull(last_followup_at, 0), ?), updated_at = ?
       WHERE id = ?`,
      sentAt,
      now,
      companyId,
    );
  }
}

/** One to somebody of whom the customer base does not know yet waits for `fileEarlierMails`. */
export function keepMailToStrangers(db: CachedStatementDatabase, mail: Omit<SentMail, "draft">): void {
  const strangers = mail.recipients.filter((address) => companiesAt(db, [address]).length === 0);
  for (const key of strangers.flatMap((address) => [address, ...companyDomainsOf(address)])) {
    db.run("INSERT OR IGNORE INTO mails_to_strangers VALUES (?, ?, ?)", key, mail.sentAt, safeJson(mail));
  }
}

/** For a company that has come into the customer base, or got an address: nobody is to introduce the user twice. */
export function fileEarlierMails(db: CachedStatementDatabase, companyId: number, now: number): void {
  const addresses = `entity_channels ch WHERE company_id = ?1 AND ${IS_EMAIL}`;
  const mails = db.column<string>(
    `SELECT DISTINCT mail_json FROM mails_to_strangers WHERE key IN (
       SELECT primary_domain FROM companies WHERE id = ?1
       UNION ALL SELECT normalized_value FROM ${addresses}
       UNION ALL SELECT ${MAIL_DOMAIN} FROM ${addresses})`,
    companyId,
  );
  for (const mail of mails) fileSentMail(db, JSON.parse(mail), [{ companyId, contactId: null }], now);
}

/** For drafts that count as sent by the user's word, or were sent by an earlier version of the program. */
export function fileSentDrafts(db: CachedStatementDatabase, now: number, companyId?: number): void {
  const drafts = db.all<
    { companyId: number; recipient: string | null; isUnconfirmed: number } & Pick<
      SentMail,
      "subject" | "text" | "sentAt"
    >
  >(
    `SELECT company_id AS companyId, recipient_email AS recipient, subject, body AS text, sent_at AS sentAt,
       is_unconfirmed AS isUnconfirmed
     FROM lead_auto_development_drafts d
     WHERE status = 'sent' AND sent_at IS NOT NULL AND company_id = ifnull(?, company_id) AND NOT EXISTS (
       SELECT 1 FROM followup_activities
       WHERE company_id = d.company_id AND occurred_at = d.sent_at AND activity_type = '${OUTREACH_MAIL}')`,
    companyId ?? null,
  );
  for (const { companyId, recipient, isUnconfirmed, ...draft } of drafts) {
    const mail = { ...draft, recipients: recipient ? [recipient] : [], isUnconfirmed: isUnconfirmed === 1 };
    fileSentMail(db, mail, [{ companyId, contactId: null }], now);
  }
}
