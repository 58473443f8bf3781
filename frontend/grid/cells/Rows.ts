import type { Cell, RowRecord, RowTable } from "../sheetRecord.ts";
import { type StoredRow, storedRow } from "./address.ts";
import { type Renumbering, renumberKeys } from "./Renumbering.ts";

/** What each cell of a sheet comes to: its text, or the result of its formula. */
export interface Results {
  readonly len: number;
  cellRender(ri: StoredRow, ci: number): string;
}

const PAGE_ROWS = 512;
type Page = (RowRecord | undefined)[];

/**
 * The rows and their cells. Pages, rows and cells are shared with the loaded record and with every undo step,
 * so none is ever changed in place: a write goes to a `fork`, which copies the page and the row that it touches.
 */
export class Rows {
  #len: number;
  #pages: (Page | undefined)[] = [];
  /** The pages and rows that this fork has copied, and may therefore change in place. */
  #own = new Set<Page | RowRecord>();
  #cellStamp = Symbol();
  #sizeStamp = Symbol();

  constructor(len: number) {
    this.#len = len;
  }

  static from(table: RowTable): Rows {
    const rows = new Rows(table.len || 0);
    for (const key in table) {
      const row = table[key];
      if (Number.isInteger(Number(key)) && row) rows.#put(Number(key), withoutSpans(row));
    }
    return rows;
  }

  get len(): number {
    return this.#len;
  }

  /** A new symbol after every change of a cell, by which caches notice that they are out of date. */
  get cellStamp(): symbol {
    return this.#cellStamp;
  }

  /** A new symbol whenever the number of rows, a row's height or its hidden flag has changed. */
  get sizeStamp(): symbol {
    return this.#sizeStamp;
  }

  fork(): Rows {
    this.#own.clear();
    const fork = new Rows(this.#len);
    fork.#pages = [...this.#pages];
    fork.#cellStamp = this.#cellStamp;
    fork.#sizeStamp = this.#sizeStamp;
    return fork;
  }

  get(ri: StoredRow): Readonly<RowRecord> | undefined {
    return this.#pages[Math.floor(ri / PAGE_ROWS)]?.[ri % PAGE_ROWS];
  }

  getCell(ri: StoredRow, ci: number): Readonly<Cell> | undefined {
    return this.get(ri)?.cells[ci];
  }

  getText(ri: StoredRow, ci: number): string {
    return this.getCell(ri, ci)?.text ?? "";
  }

  /** If `cell` is undefined or has no fields, nothing is stored at its place. */
  setCell(ri: StoredRow, ci: number, cell: Cell | undefined): void {
    const kept = cell && Object.keys(cell).length > 0 ? cell : undefined;
    if (kept === this.getCell(ri, ci)) return;
    const { cells } = this.#writable(ri);
    if (kept) cells[ci] = kept;
    else delete cells[ci];
    this.#cellStamp = Symbol();
  }

  setCellText(ri: StoredRow, ci: number, text: string): void {
    if (text !== this.getText(ri, ci)) this.setCell(ri, ci, { ...this.getCell(ri, ci), text });
  }

  setHeight(ri: StoredRow, height: number): void {
    this.#writable(ri).height = height;
    this.#sizeStamp = Symbol();
  }

  setHide(ri: StoredRow, hide: boolean): void {
    if (hide) this.#writable(ri).hide = true;
    else delete this.#writable(ri).hide;
    this.#sizeStamp = Symbol();
  }

  growTo(len: number): void {
    if (len <= this.#len) return;
    this.#len = len;
    this.#sizeStamp = Symbol();
  }

  each(visit: (ri: StoredRow, row: Readonly<RowRecord>) => void): void {
    this.#pages.forEach((page, number) => {
      page?.forEach((row, place) => {
        if (row) visit(storedRow(number * PAGE_ROWS + place), row);
      });
    });
  }

  withRowsRenumbered(change: Renumbering): Rows {
    const rows = new Rows(Math.max(1, this.#len + change.growth));
    this.each((ri, row) => {
      const index = change.index(ri);
      if (index !== undefined) rows.#put(index, row);
    });
    return rows;
  }

  withColumnsRenumbered(change: Renumbering): Rows {
    const rows = new Rows(this.#len);
    this.each((ri, row) => rows.#put(ri, { ...row, cells: renumberKeys(row.cells, change) }));
    return rows;
  }

  /** A new table, whose row objects are shared with this one. */
  getData(): RowTable {
    const table: RowTable = { len: this.#len };
    this.each((ri, row) => {
      table[ri] = row;
    });
    return table;
  }

  #writable(ri: StoredRow): RowRecord {
    const row = this.get(ri);
    if (row && this.#own.has(row)) return row;
    const copy = { ...row, cells: { ...row?.cells } };
    this.#own.add(copy);
    this.#put(ri, copy);
    return copy;
  }

  #put(ri: number, row: RowRecord): void {
    const number = Math.floor(ri / PAGE_ROWS);
    let page = this.#pages[number];
    if (!page || !this.#own.has(page)) {
      page = page?.slice() ?? new Array(PAGE_ROWS);
      this.#pages[number] = page;
      this.#own.add(page);
    }
    page[ri % PAGE_ROWS] = row;
    this.growTo(ri + 1);
  }
}

/** Removes the `merge` fields of loaded cells: `Merges` keeps the merged areas, and `toRecord` writes the fields. */
function withoutSpans(row: RowRecord): RowRecord {
  if (row.cells && !Object.values(row.cells).some((cell) => cell?.merge)) return row;
  const cells: Record<number, Cell> = {};
  for (const key in row.cells) {
    const { merge: _, ...cell } = row.cells[key] ?? {};
    if (Object.keys(cell).length > 0) cells[key] = cell;
  }
  return { ...row, cells };
}
