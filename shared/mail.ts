import type { FailureReport } from "./failures/Failure.ts";

export type MailAuthMode = "app-password" | "oauth2-access-token";

/** There is no unencrypted mode: "starttls" fails where the server does not offer the upgrade. */
export type MailSecurity = "tls" | "starttls";

export interface MailServerSettings {
  enabled: boolean;
  host: string;
  port: number;
  security: MailSecurity;
  username: string;
  /** False: the server's TLS certificate isn't checked. */
  rejectUnauthorized: boolean;
}

export interface ImapSettings extends MailServerSettings {
  /** The mailbox that is read when a request names none. */
  defaultMailbox: string;
}

export interface SmtpSettings extends MailServerSettings {
  fromAddress: string;
}

/** One of the user's own mailboxes. Its credential lies in the secret store. */
export interface MailAccount {
  id: string;
  /** The user's own label for the account. */
  name: string;
  email: string;
  /** The sender's name, as recipients see it. */
  displayName?: string;
  /** The id of a preset, or "custom". */
  provider: string;
  authMode: MailAuthMode;
  imap: ImapSettings;
  smtp: SmtpSettings;
  enabled: boolean;
  defaultForSend: boolean;
  defaultForReceive: boolean;
  /** What the last connection test found; "draft" until one has run. */
  status: "draft" | "connected" | "error";
  statusMessage?: string;
  /**
   * The problems that `statusMessage` describes, each by itself, so that the page can put them into the user's
   * language.
   */
  problems?: FailureReport[];
  lastVerifiedAt?: number;
  createdAt: number;
  updatedAt: number;
}

export interface MailAccountView extends MailAccount {
  hasCredential: boolean;
}

/** A new account or a change to one. What is absent or blank stays as stored, or comes from the preset. */
export interface MailAccountInput {
  id?: string;
  email: string;
  name?: string;
  /** A blank text removes the stored name. */
  displayName?: string;
  provider?: string;
  authMode?: MailAuthMode;
  credential?: string;
  enabled?: boolean;
  defaultForSend?: boolean;
  defaultForReceive?: boolean;
  imap?: Partial<ImapSettings>;
  smtp?: Partial<SmtpSettings>;
}

export type MailProtocol = "imap" | "smtp" | "both";

export interface MailProtocolTest extends FailureReport {
  ok: boolean;
}

export interface MailTestResult {
  ok: boolean;
  imap?: MailProtocolTest & { mailboxes?: number };
  smtp?: MailProtocolTest;
}

/** An account in the configuration file of an older mail skill. */
export interface LegacyMailAccount extends Omit<MailAccountInput, "credential"> {
  legacyName: string;
  sourcePath: string;
}

export interface MailAddress {
  name?: string;
  address: string;
}

/** Together, these members identify one message. */
export interface MailMessageKey {
  accountId: string;
  mailbox: string;
  uid: number;
  /** The numbering to which `uid` belongs: a server may number a mailbox anew. Older versions did not store it. */
  uidValidity?: number;
}

export function mailKey({ accountId, mailbox, uid, uidValidity }: MailMessageKey): string {
  return JSON.stringify([accountId, mailbox, uid, uidValidity]);
}

export const NO_SUBJECT = "(无主题)";

export interface MailMessageSummary extends MailMessageKey {
  subject: string;
  from: MailAddress[];
  to: MailAddress[];
  /** ISO 8601, in UTC. */
  date?: string;
  unread: boolean;
  /** Whether the mail was answered, with this program or any other. */
  answered?: boolean;
  hasAttachments: boolean;
  snippet?: string;
}

export interface MailMessage extends Omit<MailMessageSummary, "snippet"> {
  cc: MailAddress[];
  /** Who should get an answer, if the sender has named others than himself. */
  replyTo?: MailAddress[];
  text: string;
  html?: string;
  messageId?: string;
  inReplyTo?: string;
  references: string[];
  /** All attachments, also pictures that are shown inside of the text. */
  attachments: MailAttachmentInfo[];
}

export interface MailAttachmentInfo {
  filename: string;
  contentType: string;
  size: number;
  contentId?: string;
}

export interface MailSearchInput {
  accountId?: string;
  mailbox?: string;
  from?: string;
  to?: string;
  subject?: string;
  /** Searched for in the headers and in the body. */
  text?: string;
  unseen?: boolean;
  seen?: boolean;
  since?: string;
  before?: string;
  limit?: number;
  /** How many messages to skip, counted from the newest. */
  offset?: number;
}

/** The Mail page and the inbox monitor ask for pages of one size, so that they share the cached ones. */
export const MAIL_SYNC_PAGE_SIZE = 50;

/**
 * Sent by the host when it has read an account's inbox or put a copy into its sent folder. The page then reads its
 * lists of mails again.
 */
export const INBOXES_CHECKED_EVENT = "mail-inboxes-checked";

export interface InboxChecked {
  accountId: string;
}

/**
 * Sent by the host when the agent's mail has left, or may have, although the user stopped the run. The answer, which
 * ended with the stop, can't tell him.
 */
export const UNSTOPPED_MAIL_EVENT = "mail-not-stopped";

export interface UnstoppedMail {
  recipients: string[];
  subject: string;
}

export interface MailListResult {
  /** Newest first. */
  items: MailMessageSummary[];
  /** The list comes from an old cache entry, which the host is replacing now. */
  stale: boolean;
}

export type AnsweredMail = Pick<MailMessageKey, "uid"> & Partial<MailMessageKey>;

export interface MailSendInput {
  accountId?: string;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  text?: string;
  html?: string;
  /** The paths of the files to attach. */
  attachments?: string[];
  /**
   * The message that this mail answers, so that both stand in one thread. Without an `accountId` of its own it is in
   * the account that sends.
   */
  answers?: AnsweredMail;
  /** Of several mails with the same key, only one is sent. */
  idempotencyKey?: string;
  from?: string;
}

export interface MailSendResult {
  success: true;
  messageId: string;
  /** What the SMTP server replied last. */
  response: string;
  accountId: string;
  accepted: string[];
  /** Recipients whom the server has refused while it accepted others. */
  rejected: string[];
  /** The same mail was sent before. This is the result of that time, and nothing was sent now. */
  duplicate?: boolean;
  /** The connection ended, or was silent, before the server confirmed the mail: only the user can find out whether it left. */
  unconfirmed?: boolean;
}

export interface MailPreferences {
  /** The signature as plain text, always made from `signatureHtml`. */
  signature: string;
  signatureHtml: string;
}

export interface MailDeliveryRecord {
  channel: "smtp" | "cloud";
  /** "smtp_submitted": the server named the recipient neither as accepted nor as rejected. */
  state: "smtp_accepted" | "smtp_rejected" | "smtp_submitted" | "cloud_queued";
  accountId?: string;
  providerMessageId?: string;
  recipient: string;
  subject: string;
  providerResponse?: string;
  sentAt: number;
}

/** The first person's name, or his address if he has none; empty when there is nobody. */
export function firstName(addresses: readonly MailAddress[]): string {
  return addresses[0]?.name || addresses[0]?.address || "";
}

/** One address and nothing else: no second one behind a comma, no name, no group. */
export function isSingleAddress(text: string): boolean {
  return /^[^\s@,;:<>()"\\]+@[^\s@,;:<>()"\\]+\.[^\s@,;:<>()"\\]+$/.test(text);
}
