import { randomUUID } from "node:crypto";
import type { CompanyChoice, LeadSelection, LeadSelectionInput } from "../../../shared/leads/companies.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Condition, condition } from "../database/sql.ts";
import { type Clock, clean, distinctTexts, nullableText } from "../database/values.ts";
import type { CompanyFilter } from "./CompanyFilter.ts";
import { ACTIVE_COMPANIES_AMONG } from "./companyLookups.ts";

/** A selection freezes a set of companies, for a campaign or a request to the agent. It is never empty. */
export class Selections {
  readonly #db: CachedStatementDatabase;
  readonly #filter: CompanyFilter;
  readonly #now: Clock;

  constructor(db: CachedStatementDatabase, filter: CompanyFilter, now: Clock) {
    this.#db = db;
    this.#filter = filter;
    this.#now = now;
  }

  createSelection(input: LeadSelectionInput): LeadSelection {
    const db = this.#db;
    const companies = this.#chosenCompanies(input);
    const task = this.#filter.resolveSearchTaskRow(clean(input.taskId));
    const [id, title, createdAt] = [randomUUID(), nullableText(input.title), this.#now()];
    return db.transaction(() => {
      const row = {
        public_id: id,
        title,
        task_id: task?.id ?? null,
        company_count: 0,
        created_at: createdAt,
      };
      const rowId = db.insert("lead_selection_sets", row);
      const count = db.run(
        `INSERT INTO lead_selection_items (selection_id, company_id, created_at)
         SELECT ?, c.id, ? FROM ${companies.sql}`,
        rowId,
        createdAt,
        ...companies.values,
      );
      if (count === 0) throw new Error("No companies matched the selection");
      db.update("lead_selection_sets", rowId, { company_count: count });
      return { id, title, taskId: task?.public_id ?? null, count, createdAt };
    });
  }

  /** The chosen companies, as SQL that follows FROM. */
  #chosenCompanies(choice: CompanyChoice): Condition {
    const ticked = tickedCompanyIds(choice);
    if (ticked.length > 0 || !choice.companyQuery)
      return condition(ACTIVE_COMPANIES_AMONG, JSON.stringify(ticked));
    const { sql, values } = this.#filter.buildCompanyWhere(choice.companyQuery, choice.excludedCompanyIds);
    return { sql: `companies c WHERE ${sql}`, values };
  }
}

/** The companies that the user ticked. If there are any, they are the whole choice, and `companyQuery` is ignored. */
export function tickedCompanyIds({ companyIds, excludedCompanyIds }: CompanyChoice): string[] {
  const excluded = new Set(distinctTexts(excludedCompanyIds));
  return distinctTexts(companyIds).filter((id) => !excluded.has(id));
}
