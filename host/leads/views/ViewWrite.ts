import { numberIn } from "../../../shared/looseValues.ts";
import { findActiveCompany } from "../companies/companyLookups.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { CompanyRow } from "../database/rows.ts";
import { clean } from "../database/values.ts";

type ViewRow = Record<string, unknown>;

/**
 * A smaller number is a time in seconds, a larger one in milliseconds. As milliseconds this limit is a day in 1973, as
 * seconds one in the year 5138.
 */
const SECONDS_END = 1e11;

/** How the agent's SQL writes to one view. An error thrown here fails the statement, and the agent reads its text. */
export interface ViewWriter {
  /** The columns that an INSERT may give, and those that an UPDATE may change. */
  insertable: string[];
  updatable: string[];
  insert(write: ViewWrite): void;
  update(write: ViewWrite): void;
}

/** One row that the agent's SQL inserts or updates through a view. */
export class ViewWrite {
  readonly db: CachedStatementDatabase;
  readonly time: number;
  readonly #row: ViewRow;
  readonly #before: ViewRow;

  /** `before` is the row before an UPDATE. For an INSERT it is empty. */
  constructor(db: CachedStatementDatabase, time: number, row: ViewRow, before: ViewRow) {
    this.db = db;
    this.time = time;
    this.#row = row;
    this.#before = before;
  }

  /** The columns that an INSERT gives or an UPDATE changes. */
  get changedColumns(): string[] {
    return Object.keys(this.#row).filter((column) => this.#row[column] !== (this.#before[column] ?? null));
  }

  changes(column: string): boolean {
    return this.changedColumns.includes(column);
  }

  text(column: string): string | undefined {
    return clean(this.#row[column]) || undefined;
  }

  required(column: string): string {
    const text = this.text(column);
    if (!text) throw new Error(`${column} is required`);
    return text;
  }

  /** The column's value before the UPDATE, not trimmed. */
  earlier(column: string): string {
    return String(this.#before[column]);
  }

  empties(column: string): boolean {
    return clean(this.#before[column]) !== "" && !this.text(column);
  }

  /** Reads a time given in milliseconds, in seconds (as SQLite counts), or as a date in the user's time zone. */
  moment(column: string): number | undefined {
    const text = this.text(column);
    if (!text) return undefined;
    const number = numberIn(text);
    if (number !== undefined) return Math.abs(number) < SECONDS_END ? number * 1000 : number;
    const time = /^\d{4}-\d{2}-\d{2}/.test(text)
      ? Date.parse(text.length === 10 ? `${text}T00:00` : text)
      : NaN;
    if (Number.isNaN(time))
      throw new Error(`${column} must be a date such as 2026-03-31, or milliseconds since the epoch`);
    return time;
  }

  company(): CompanyRow {
    const publicId = this.required("company_id");
    const company = findActiveCompany(this.db, publicId);
    if (!company) throw new Error(`Company not found: ${publicId}`);
    return company;
  }

  /** The row id of the contact in `contact_id`, who must belong to this company. */
  contactOf(companyId: number): number | null {
    const publicId = this.text("contact_id");
    if (!publicId) return null;
    const sql = "SELECT id FROM contacts WHERE public_id = ? AND company_id = ? AND merged_into_id IS NULL";
    const [id] = this.db.column<number>(sql, publicId, companyId);
    if (id === undefined) throw new Error(`Contact not found in this company: ${publicId}`);
    return id;
  }
}
