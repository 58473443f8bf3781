import { type Done, type Nothing, route } from "./route.ts";

/** What the notice pipeline decided about one notice. */
export interface NoticeAuditEntry {
  notice_id: string;
  type: string;
  tier: string;
  source: string;
  decision: "allow" | "drop" | "queue_inbox" | "degrade_tier";
  reason: string | null;
  /** The channels in which the notice was shown. */
  delivered_to: string[];
  /** When the notice was created. */
  timestamp: number;
}

/** A notice that waits for a better moment. */
export interface NoticeInboxEntry {
  notice_id: string;
  /** The whole notice as JSON text. */
  notice_json: string;
  tier: string;
  queued_at: number;
  expires_at: number;
}

export interface NoticeAuditQuery {
  since?: number;
  until?: number;
  noticeType?: string;
  /** How many entries to return at most, counted from the newest. */
  limit?: number;
}

export const queryNoticeAudit = route<NoticeAuditQuery, NoticeAuditEntry[]>("GET", "/notice-audit");

/**
 * These three routes store nothing and always answer the same. They are kept for programs that start the host and call
 * its API. Waiting notices are kept by the commands `notice_inbox_…`.
 */
export const readNoticeInbox = route<Nothing, never[]>("GET", "/notice/inbox");
export const countUnreadNotices = route<Nothing, { count: 0 }>("GET", "/notice/unread-count");
export const sendNotice = route<Nothing, Done>("POST", "/notice/send");
