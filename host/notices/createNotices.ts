import { join } from "node:path";
import type { FastifyInstance } from "fastify";
import * as noticesApi from "../../shared/api/notices.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import type { Commands } from "../api/CommandRegistry.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";
import { NoticeAuditLog } from "./NoticeAuditLog.ts";
import { NoticeInbox } from "./NoticeInbox.ts";

const done = { ok: true } as const;

/** Stores what the pages record about notices. Which notices are shown, the pages decide themselves. */
export function createNotices(dataDirectory: string): HostDomain {
  const documents = new JsonDocumentStore();
  const audit = new NoticeAuditLog(documents, join(dataDirectory, "notice-audit.json"));
  const inbox = new NoticeInbox(documents, join(dataDirectory, "notice-inbox.json"));
  return { routes: noticeRoutes(audit), commands: noticeCommands(audit, inbox) };
}

function noticeRoutes(audit: NoticeAuditLog) {
  return (api: FastifyInstance): void => {
    handle(api, noticesApi.queryNoticeAudit, (filter) => audit.query(filter));
    handle(api, noticesApi.readNoticeInbox, () => []);
    handle(api, noticesApi.countUnreadNotices, () => ({ count: 0 }));
    handle(api, noticesApi.sendNotice, () => done);
  };
}

function noticeCommands(audit: NoticeAuditLog, inbox: NoticeInbox): Commands {
  return {
    notice_audit_insert: async ({ entry }) => {
      await failingAs("AUDIT_INSERT_ERROR", () => audit.append(record(entry)));
      return done;
    },
    notice_audit_query: (filter) => failingAs("AUDIT_QUERY_ERROR", () => audit.query(filter)),
    notice_audit_aggregate: (filter) =>
      failingAs("AUDIT_AGGREGATE_ERROR", () => audit.countDecisions(filter)),

    notice_inbox_insert: async ({ entry }) => {
      await inbox.insert(record(entry));
      return done;
    },
    notice_inbox_pending: async ({ now = Date.now() }) => {
      const entries = await inbox.pending(Number(now));
      return entries.length > 0 ? entries : { pending: false, count: 0 };
    },
    notice_inbox_mark_delivered: async ({ noticeId }) => {
      await inbox.markDelivered(noticeId);
      return done;
    },

    // The host can't see other programs' windows, so it never reports one in full screen.
    check_fullscreen: () => ({ is_fullscreen: false, app_name: null }),
  };
}

/** Entries are stored as the page sends them, without a check of their members. */
function record<Entry>(entry: unknown): Entry {
  if (typeof entry === "object" && entry !== null) return entry as Entry;
  throw new ApiFailure("INVALID_ARGS", "entry is required");
}
