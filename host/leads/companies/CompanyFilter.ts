import type { CompanyQuery } from "../../../shared/leads/companies.ts";
import { positiveNumber } from "../../../shared/looseValues.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { SearchTaskRow } from "../database/rows.ts";
import { active, allOf, anyOf, BOUND_LIST, type Condition, condition, contains } from "../database/sql.ts";
import { type Clock, clean, distinctTexts } from "../database/values.ts";
import { LeadCountryFilterPolicy, LeadPresenceFilterPolicy } from "./filterPolicies.ts";
import { textConditions } from "./textSearch.ts";

export interface CompanyWhere extends Condition {
  /** Whether the condition first gathers ids from other tables. Others need only an index, and are fast. */
  isCostly: boolean;
}

/**
 * Translates a `CompanyQuery` into SQL conditions on `companies c`. The list, selections and bulk actions all use this
 * class, so that an action covers exactly what the user saw.
 */
export class CompanyFilter {
  readonly #db: CachedStatementDatabase;
  readonly #now: Clock;
  readonly #countries = new LeadCountryFilterPolicy();
  readonly #presence = new LeadPresenceFilterPolicy();

  constructor(db: CachedStatementDatabase, now: Clock) {
    this.#db = db;
    this.#now = now;
  }

  buildCompanyWhere(query: CompanyQuery, excludedIds?: string[]): CompanyWhere {
    const plain = [condition(active("c")), ...this.#progressConditions(query)];
    this.#countries.append(query.country, plain);
    this.#presence.append(query, plain);
    const excluded = distinctTexts(excludedIds);
    if (excluded.length > 0)
      plain.push(condition(`c.public_id NOT IN ${BOUND_LIST}`, JSON.stringify(excluded)));
    const costly = [...textConditions(clean(query.query)), ...this.#originConditions(query)];
    return { ...allOf([...plain, ...costly]), isCostly: costly.length > 0 };
  }

  /** The search batch with this id or, if it was merged, the batch that it became part of. */
  resolveSearchTaskRow(publicId: string): SearchTaskRow | undefined {
    let task = this.#db.get<SearchTaskRow>("SELECT * FROM lead_search_tasks WHERE public_id = ?", publicId);
    const visited = new Set([task?.id]);
    while (task?.merged_into_id && !visited.has(task.merged_into_id)) {
      visited.add(task.merged_into_id);
      task = this.#db.get("SELECT * FROM lead_search_tasks WHERE id = ?", task.merged_into_id);
    }
    return task;
  }

  #progressConditions({ status, minContacts, followup }: CompanyQuery): Condition[] {
    const conditions: Condition[] = [];
    if (clean(status)) conditions.push(condition("c.lifecycle_status = ?", clean(status)));
    const least = positiveNumber(minContacts);
    if (least) conditions.push(condition("c.contact_count >= ?", Math.trunc(least)));
    if (followup === "never") conditions.push(condition("c.followup_count = 0"));
    if (followup === "done") conditions.push(condition("c.followup_count > 0"));
    if (followup === "due") conditions.push(condition("c.next_followup_at <= ?", this.#now()));
    return conditions;
  }

  /**
   * Conditions on the search, source or region that a company comes from. Each lists the ids of all companies that fit,
   * because checking them one by one is a hundred times slower.
   */
  #originConditions(query: CompanyQuery): Condition[] {
    const conditions: Condition[] = [];
    const add = (value: string | undefined, make: (text: string) => Condition) => {
      if (clean(value)) conditions.push(make(clean(value)));
    };
    add(query.source, (source) =>
      condition("c.id IN (SELECT company_id FROM source_records WHERE source_channel = ?)", source),
    );
    add(query.taskId, (id) =>
      foundByRun(condition("r.task_id = ?", this.resolveSearchTaskRow(id)?.id ?? null)),
    );
    add(query.runId, (id) => foundByRun(condition("r.public_id = ?", id)));
    add(query.toolName, (name) => foundByRun(condition("r.tool_name = ?", name)));
    add(query.keyword, (keyword) => foundByBatch(contains(["t.keyword_text"], keyword)));
    add(query.selectionId, (id) =>
      condition(
        `c.id IN (SELECT company_id FROM lead_selection_items
           WHERE selection_id = (SELECT id FROM lead_selection_sets WHERE public_id = ?))`,
        id,
      ),
    );
    add(query.region, (region) =>
      anyOf([foundByBatch(contains(["t.region_label", "t.user_request"], region)), locatedIn(region)]),
    );
    const period = startedWithin("r", query.searchedFrom, query.searchedTo);
    if (period.length > 0) conditions.push(foundByRun(allOf(period)));
    return conditions;
  }
}

/** Conditions on the start of a search run or a search batch, whichever table `alias` stands for. */
export function startedWithin(alias: string, from: number | undefined, to: number | undefined): Condition[] {
  return [[">=", positiveNumber(from)] as const, ["<=", positiveNumber(to)] as const].flatMap(
    ([operator, time]) => (time ? [condition(`${alias}.started_at ${operator} ?`, time)] : []),
  );
}

function locatedIn(region: string): Condition {
  const { sql, values } = contains(["country_code", "province", "city", "address"], region);
  return condition(
    `c.id IN (SELECT id FROM companies INDEXED BY ix_companies_place WHERE ${sql})`,
    ...values,
  );
}

function foundByRun({ sql, values }: Condition): Condition {
  const runs = `SELECT r.id FROM discovery_runs r WHERE ${sql}`;
  return condition(`c.id IN (SELECT company_id FROM source_records WHERE run_id IN (${runs}))`, ...values);
}

function foundByBatch({ sql, values }: Condition): Condition {
  return foundByRun(condition(`r.task_id IN (SELECT t.id FROM lead_search_tasks t WHERE ${sql})`, ...values));
}
