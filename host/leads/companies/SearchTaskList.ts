import type { CursorPage } from "../../../shared/leads/paging.ts";
import type { LeadSearchTask, LeadSearchTaskQuery } from "../../../shared/leads/searchTasks.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { hasChannel, IS_EMAIL_OR_PHONE } from "../database/channelSql.ts";
import { readPage } from "../database/paging.ts";
import type { SearchTaskRow } from "../database/rows.ts";
import { active, allOf, anyOf, condition, contains } from "../database/sql.ts";
import { clean, parseJsonStrings, splitConcatenated } from "../database/values.ts";
import { LeadBatchTitleBuilder } from "../rules/LeadBatchTitleBuilder.ts";
import { startedWithin } from "./CompanyFilter.ts";

/** A search batch `t` that found no company is never shown. */
export const IS_LISTED_BATCH = `${active("t")} AND t.company_count > 0`;

const RUNS = "discovery_runs r WHERE r.task_id = t.id";
const COMPANIES = `companies c WHERE c.id IN (SELECT company_id FROM source_records WHERE run_id IN (SELECT id FROM ${RUNS}))`;

const LIST_ROW = `
  SELECT t.*,
    (SELECT group_concat(DISTINCT r.source_channel ORDER BY r.id) FROM ${RUNS}) AS sources,
    (SELECT group_concat(DISTINCT r.tool_name ORDER BY r.id) FROM ${RUNS}) AS tools,
    (SELECT count(*) FROM ${COMPANIES} AND c.created_at BETWEEN t.started_at AND ifnull(t.completed_at, t.updated_at))
      AS new_company_count,
    (SELECT count(*) FROM ${COMPANIES} AND ${hasChannel(IS_EMAIL_OR_PHONE)}) AS contactable_company_count
  FROM lead_search_tasks t WHERE t.id = ?`;

interface SearchTaskListRow extends SearchTaskRow {
  sources: string | null;
  tools: string | null;
  new_company_count: number;
  contactable_company_count: number;
}

export class SearchTaskList {
  readonly #db: CachedStatementDatabase;
  readonly #titles = new LeadBatchTitleBuilder();

  constructor(db: CachedStatementDatabase) {
    this.#db = db;
  }

  querySearchTasks(query: LeadSearchTaskQuery): CursorPage<LeadSearchTask> {
    const conditions = [
      condition(IS_LISTED_BATCH),
      ...startedWithin("t", query.startedFrom, query.startedTo),
    ];
    const [text, source, toolName, region] = [query.query, query.source, query.toolName, query.region].map(
      clean,
    );
    if (text) {
      const inTexts = contains(["t.title", "t.user_request", "t.keyword_text"], text);
      conditions.push(anyOf([inTexts, condition("t.public_id = ?", text)]));
    }
    if (source) conditions.push(condition(`EXISTS (SELECT 1 FROM ${RUNS} AND r.source_channel = ?)`, source));
    if (toolName) conditions.push(condition(`EXISTS (SELECT 1 FROM ${RUNS} AND r.tool_name = ?)`, toolName));
    if (region) conditions.push(contains(["t.region_label", "t.user_request"], region));
    const list = {
      from: "lead_search_tasks t",
      time: "t.updated_at",
      where: allOf(conditions),
      defaultLimit: 30,
    };
    return readPage(this.#db, list, query, (id) => this.#mapSearchTask(this.#db.one(LIST_ROW, id)));
  }

  #mapSearchTask(row: SearchTaskListRow): LeadSearchTask {
    const subject = {
      userRequest: row.user_request || null,
      keywords: parseJsonStrings(row.keywords_json),
      region: row.region_label || null,
      sources: splitConcatenated(row.sources),
    };
    return {
      id: row.public_id,
      title: this.#titles.build(subject),
      madeTitle: this.#titles.madeFrom(subject),
      ...subject,
      keyword: subject.keywords[0] ?? null,
      countryCode: row.country_code || null,
      latitude: row.latitude,
      longitude: row.longitude,
      conversationId: row.conversation_id || null,
      messageId: row.message_id || null,
      loopId: row.loop_id || null,
      status: row.status ?? "completed",
      runCount: row.run_count,
      companyCount: row.company_count,
      contactCount: row.contact_count,
      tradeCount: row.trade_count,
      newCompanyCount: row.new_company_count,
      contactableCompanyCount: row.contactable_company_count,
      tools: splitConcatenated(row.tools),
      startedAt: row.started_at,
      completedAt: row.completed_at,
    };
  }
}
