import type { SQLInputValue } from "node:sqlite";
import { ACTIVE_COMPANIES_AMONG, BULK_LIMIT } from "../companies/companyLookups.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { hasChannel, IS_EMAIL_OR_PHONE, IS_SOCIAL } from "../database/channelSql.ts";
import { active, isBlank } from "../database/sql.ts";
import { distinctTexts } from "../database/values.ts";
import { duplicateCompanyStrategy } from "./duplicateCompanyStrategy.ts";
import type { LeadCleanupCandidate, LeadCleanupStrategy } from "./LeadCleanupStrategy.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

const CANDIDATES =
  "SELECT c.id AS entityId, c.public_id AS publicId, ifnull(c.name, '') AS name, ? AS detail FROM";
const NEVER_WORKED_ON = "c.followup_count = 0 AND c.lifecycle_status IN ('candidate', 'lost')";

function companyCandidates(
  db: CachedStatementDatabase,
  detail: string,
  where: string,
  ...values: SQLInputValue[]
): LeadCleanupCandidate[] {
  const sql = `${CANDIDATES} companies c WHERE ${active("c")} AND ${where} ORDER BY c.updated_at DESC, c.id DESC`;
  return db.all(sql, detail, ...values);
}

const isPartyOf = (table: string) =>
  `EXISTS (SELECT 1 FROM ${table} WHERE importer_company_id = c.id OR exporter_company_id = c.id)`;

const emptyCompanyStrategy: LeadCleanupStrategy = {
  rule: "empty",
  entityKind: "company",
  label: "空壳企业",
  description: "没有地址、网站、联系方式、联系人、贸易或跟进记录的企业。",
  risk: "low",
  find: (db) =>
    companyCandidates(
      db,
      "无可开发资料",
      `c.contact_count = 0 AND ${NEVER_WORKED_ON}
       AND ${["c.website_url", "c.primary_domain", "c.address"].map(isBlank).join(" AND ")}
       AND NOT ${hasChannel("true")}
       AND NOT ${isPartyOf("trade_transactions")} AND NOT ${isPartyOf("shipping_records")}`,
    ),
};

const unreachableCompanyStrategy: LeadCleanupStrategy = {
  rule: "unreachable",
  entityKind: "company",
  label: "无法触达",
  description: "没有联系人、邮箱、电话或社媒，且从未跟进的待开发企业。",
  risk: "medium",
  find: (db) =>
    companyCandidates(
      db,
      "无联系人、邮箱、电话和社媒",
      `c.contact_count = 0 AND ${NEVER_WORKED_ON}
       AND NOT ${hasChannel(`(${IS_EMAIL_OR_PHONE} OR ch.kind = 'messaging' OR ${IS_SOCIAL})`)}`,
    ),
};

const staleCompanyStrategy: LeadCleanupStrategy = {
  rule: "stale",
  entityKind: "company",
  label: "长期未处理",
  description: "超过指定天数未再次发现、从未跟进，且不是成交/报价状态的企业。",
  risk: "medium",
  find: (db, { now, staleDays }) =>
    companyCandidates(
      db,
      `${staleDays} 天以上未处理`,
      `c.last_discovered_at < ? AND ${NEVER_WORKED_ON}
       AND NOT EXISTS (SELECT 1 FROM followup_tasks WHERE company_id = c.id AND status = 'pending')`,
      now - staleDays * DAY_MS,
    ),
};

const emptyTaskStrategy: LeadCleanupStrategy = {
  rule: "emptyTasks",
  entityKind: "task",
  label: "空搜索任务",
  description: "没有企业、联系人或贸易结果，且已经结束的搜索任务。",
  risk: "low",
  // A customs search looks empty until the user confirms the companies that it has found.
  find: (db) =>
    db.all(
      `SELECT t.id AS entityId, t.public_id AS publicId, t.title AS name, '状态：' || t.status AS detail
       FROM lead_search_tasks t
       WHERE ${active("t")} AND t.company_count = 0 AND t.contact_count = 0 AND t.trade_count = 0
         AND t.status <> 'running'
         AND NOT EXISTS (SELECT 1 FROM discovery_runs r JOIN lead_customs_candidates k ON k.run_id = r.id
                         WHERE r.task_id = t.id AND k.status = 'pending')
       ORDER BY t.updated_at DESC`,
    ),
};

const selectedCompanyStrategy: LeadCleanupStrategy = {
  rule: "selected",
  entityKind: "company",
  label: "手动选择",
  description: "移动用户在企业表中勾选的线索到回收站。",
  risk: "high",
  find: (db, { companyIds }) =>
    db.all(
      `${CANDIDATES} ${ACTIVE_COMPANIES_AMONG}`,
      "用户手动选择",
      JSON.stringify(distinctTexts(companyIds).slice(0, BULK_LIMIT)),
    ),
};

/** In the order in which the cleanup preview shows them. */
export const CLEANUP_STRATEGIES = [
  duplicateCompanyStrategy,
  emptyCompanyStrategy,
  unreachableCompanyStrategy,
  staleCompanyStrategy,
  emptyTaskStrategy,
  selectedCompanyStrategy,
];
