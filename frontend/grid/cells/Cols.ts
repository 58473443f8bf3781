/*
 * Keeps column records in a sparse table beside the number of columns; a column without a record
 * gives undefined. Each change builds a new table.
 */
import type { ColumnRecord, ColumnTable } from "../sheetRecord.ts";
import { type Renumbering, renumberKeys } from "./Renumbering.ts";

/** The columns' own widths and hidden flags. Immutable. */
export class Cols {
  readonly len: number;
  readonly #records: Record<number, ColumnRecord>;

  constructor({ len, ...records }: ColumnTable) {
    this.len = len || 0;
    this.#records = records;
  }

  get(ci: number): Readonly<ColumnRecord> | undefined {
    return this.#records[ci];
  }

  with(columns: readonly number[], change: (old: ColumnRecord, ci: number) => ColumnRecord): Cols {
    const table = this.getData();
    // `table` is a fresh copy but its records are shared, so `change` must return a new record,
    // not alter the old one.
    for (const ci of columns) table[ci] = change(table[ci] ?? {}, ci);
    return new Cols(table);
  }

  grownTo(len: number): Cols {
    return len > this.len ? new Cols({ ...this.#records, len }) : this;
  }

  renumbered(change: Renumbering): Cols {
    // At least one column remains: a `len` of 3 with a growth of -3 gives 1.
    return new Cols({ ...renumberKeys(this.#records, change), len: Math.max(1, this.len + change.growth) });
  }

  getData(): ColumnTable {
    return { ...this.#records, len: this.len };
  }
}
