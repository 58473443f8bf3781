import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { MailDeliveryRecord, MailSendInput, MailSendResult } from "../../shared/mail.ts";
import { isDatabaseDamage } from "../storage/isDatabaseDamage.ts";
import { keepDamagedFileSync } from "../storage/jsonFiles.ts";
import { countWithin } from "./inputs.ts";

const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE IF NOT EXISTS mail_delivery_journal (
    id INTEGER PRIMARY KEY,
    channel TEXT NOT NULL,
    state TEXT NOT NULL,
    account_id TEXT,
    provider_message_id TEXT,
    recipient TEXT NOT NULL COLLATE NOCASE,
    subject TEXT NOT NULL,
    provider_response TEXT,
    sent_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (channel, provider_message_id, recipient)
  );
  CREATE INDEX IF NOT EXISTS ix_mail_delivery_recipient_time
    ON mail_delivery_journal (recipient COLLATE NOCASE, sent_at DESC, id DESC);
  CREATE TABLE IF NOT EXISTS mail_keyed_sends (key TEXT PRIMARY KEY, at INTEGER NOT NULL, result TEXT NOT NULL);`;

const RECORD = `
  INSERT INTO mail_delivery_journal
    (channel, state, account_id, provider_message_id, recipient, subject, provider_response, sent_at, created_at)
  VALUES (:channel, :state, :accountId, :providerMessageId, :recipient, :subject, :providerResponse, :now, :now)
  ON CONFLICT (channel, provider_message_id, recipient) DO UPDATE
    SET state = excluded.state, provider_response = excluded.provider_response, sent_at = excluded.sent_at`;

const FIND = `
  SELECT channel, state, account_id AS accountId, provider_message_id AS providerMessageId, recipient, subject,
    provider_response AS providerResponse, sent_at AS sentAt
  FROM mail_delivery_journal WHERE recipient = ? ORDER BY sent_at DESC, id DESC LIMIT ?`;

const FIND_RECIPIENTS = "SELECT DISTINCT recipient FROM mail_delivery_journal WHERE state != 'smtp_rejected'";

/** The result of a send that has a key. A caller that repeats the send with the same key gets this result. */
export interface KeyedSend {
  at: number;
  result: MailSendResult;
}

export interface CloudDelivery {
  recipient: string;
  subject: string;
  taskId?: string | number | null;
}

/**
 * Records what was sent to whom, with a row for each recipient. It never throws: otherwise a mail that has left would
 * be reported as failed, and sent again.
 */
export class MailDeliveryJournal {
  #database: DatabaseSync | undefined;

  constructor(dataDirectory: string) {
    const path = join(dataDirectory, "mail-delivery-journal.sqlite");
    try {
      mkdirSync(dataDirectory, { recursive: true });
      this.#database = openJournal(path) ?? openAnew(path);
    } catch {
      // If the journal cannot be opened, mails are sent without it.
    }
  }

  recordSmtp({ to, cc = [], bcc = [], subject }: MailSendInput, result: MailSendResult): void {
    const [accepted, rejected] = [result.accepted.map(normalized), result.rejected.map(normalized)];
    const stateOf = (recipient: string): MailDeliveryRecord["state"] => {
      if (accepted.includes(recipient)) return "smtp_accepted";
      return rejected.includes(recipient) ? "smtp_rejected" : "smtp_submitted";
    };
    const recipients = new Set([...to, ...cc, ...bcc].map(normalized));
    this.#write(
      [...recipients].map((recipient) => ({
        channel: "smtp",
        state: stateOf(recipient),
        accountId: result.accountId,
        providerMessageId: result.messageId,
        recipient,
        subject,
        providerResponse: result.response,
      })),
    );
  }

  recordCloudQueued({ recipient, subject, taskId }: CloudDelivery): void {
    const providerMessageId = taskId?.toString();
    this.#write([
      {
        channel: "cloud",
        state: "cloud_queued",
        providerMessageId,
        recipient: normalized(recipient),
        subject,
      },
    ]);
  }

  /** The mails to this recipient, the newest first. */
  findByRecipient(recipient: string, limit?: number): MailDeliveryRecord[] {
    try {
      const rows =
        this.#database?.prepare(FIND).all(normalized(recipient), countWithin(limit, 20, 100)) ?? [];
      return rows.map(({ accountId, providerMessageId, providerResponse, ...row }) => ({
        ...row,
        ...(accountId && { accountId }),
        ...(providerMessageId && { providerMessageId }),
        ...(providerResponse && { providerResponse }),
      })) as MailDeliveryRecord[];
    } catch {
      return [];
    }
  }

  /** Everybody to whom a mail has been sent. */
  recipients(): Set<string> {
    try {
      const rows = this.#database?.prepare(FIND_RECIPIENTS).all() ?? [];
      return new Set(rows.map(({ recipient }) => String(recipient)));
    } catch {
      return new Set();
    }
  }

  /**
   * The mails sent since the given time whose order had a key, by which a repeated order is recognised. Deletes the
   * older ones from the journal.
   */
  keyedSends(since: number): [string, KeyedSend][] {
    try {
      this.#database?.prepare("DELETE FROM mail_keyed_sends WHERE at < ?").run(since);
      const rows = this.#database?.prepare("SELECT key, at, result FROM mail_keyed_sends").all() ?? [];
      return rows.map(({ key, at, result }) => [
        String(key),
        { at: Number(at), result: JSON.parse(String(result)) },
      ]);
    } catch {
      return [];
    }
  }

  noteKeyedSend(key: string, { at, result }: KeyedSend): void {
    try {
      this.#database
        ?.prepare("INSERT OR REPLACE INTO mail_keyed_sends VALUES (?, ?, ?)")
        .run(key, at, JSON.stringify(result));
    } catch {
      // If this can't be written, `CompletedSends` still remembers until the program ends that the mail was sent.
    }
  }

  forgetKeyedSend(key: string): void {
    try {
      this.#database?.prepare("DELETE FROM mail_keyed_sends WHERE key = ?").run(key);
    } catch {
      // This was the key of a mail that could not be sent. If it stays in the journal, another try after a restart
      // counts as a repetition and is not sent. The user can still send the mail with other words.
    }
  }

  close(): void {
    this.#database?.close();
    this.#database = undefined;
  }

  /** Writes all records or, after an error, none. */
  #write(records: Omit<MailDeliveryRecord, "sentAt">[]): void {
    const database = this.#database;
    if (!database) return;
    const now = Date.now();
    try {
      database.exec("BEGIN IMMEDIATE");
      const insert = database.prepare(RECORD);
      for (const record of records.filter(({ recipient }) => recipient)) {
        insert.run({
          ...record,
          accountId: record.accountId ?? null,
          providerMessageId: record.providerMessageId ?? null,
          subject: record.subject.slice(0, 500),
          providerResponse: record.providerResponse?.slice(0, 1000) || null,
          now,
        });
      }
      database.exec("COMMIT");
    } catch {
      if (database.isTransaction) database.exec("ROLLBACK");
    }
  }
}

/** Returns undefined if the file is damaged. */
function openJournal(path: string): DatabaseSync | undefined {
  const database = new DatabaseSync(path);
  try {
    database.exec(SCHEMA);
    if (database.prepare("PRAGMA quick_check(1)").get()?.quick_check === "ok") return database;
  } catch (error) {
    if (!isDatabaseDamage(error)) {
      database.close();
      throw error;
    }
  }
  database.close();
  return undefined;
}

function openAnew(path: string): DatabaseSync | undefined {
  keepDamagedFileSync(path);
  for (const ending of ["", "-wal", "-shm"]) rmSync(path + ending, { force: true });
  return openJournal(path);
}

function normalized(address: string): string {
  return address.trim().toLowerCase();
}
