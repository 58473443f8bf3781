import { type Done, type Nothing, route } from "./route.ts";

/** What the notice pipeline decided about one notice. */
export interface NoticeAuditEntry {
  notice_id: string;
  type: string;
  tier: string;
  source: string;
  decision: "allow" | "drop" | "queue_inbox" | "degrade_tier";
  reason: string | null;
  /** Channels that showed it. */
  delivered_to: string[];
  /** When the notice was made. */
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
  /** The newest ones. */
  limit?: number;
}

export const queryNoticeAudit = route<NoticeAuditQuery, NoticeAuditEntry[]>("GET", "/notice-audit");

/** Nothing is kept behind these three: notices wait in the inbox of the commands. */
export const readNoticeInbox = route<Nothing, never[]>("GET", "/notice/inbox");
export const countUnreadNotices = route<Nothing, { count: 0 }>("GET", "/notice/unread-count");
export const sendNotice = route<Nothing, Done>("POST", "/notice/send");
