/*
 * Does the arithmetic of rectangles of cells, with both ends of rows and columns included. The
 * constructor sorts the corners, so the first index is never above the last, and the comparisons
 * and counts rely on that. Operations that change a range build a new one. Code that treats rows
 * and columns alike takes a `Span` out with `span` and puts the changed one back with `withSpan`,
 * as `without` does.
 */
import { formatAddress, parseAddress } from "../../../shared/workbook/address.ts";

export type Dimension = "row" | "column";
/** The first and the last index, both included. */
export type Span = readonly [first: number, last: number];

export class CellRange {
  readonly firstRow: number;
  readonly firstCol: number;
  readonly lastRow: number;
  readonly lastCol: number;

  /** Takes any two opposite corners. */
  constructor(row: number, col: number, otherRow = row, otherCol = col) {
    this.firstRow = Math.min(row, otherRow);
    this.firstCol = Math.min(col, otherCol);
    this.lastRow = Math.max(row, otherRow);
    this.lastCol = Math.max(col, otherCol);
  }

  /** Reads "B2" or "B2:D5". */
  static parse(ref: string): CellRange | undefined {
    const [from = "", to] = ref.split(":");
    const first = parseAddress(from);
    const last = to === undefined ? first : parseAddress(to);
    // `parseAddress` gives the column first, the constructor takes the row first, hence the
    // swapped indexes. If either address can't be read, there is no range.
    return first && last && new CellRange(first[1], first[0], last[1], last[0]);
  }

  get rowCount(): number {
    return this.lastRow - this.firstRow + 1;
  }

  get colCount(): number {
    return this.lastCol - this.firstCol + 1;
  }

  multiple(): boolean {
    return this.rowCount > 1 || this.colCount > 1;
  }

  span(dimension: Dimension): Span {
    return dimension === "row" ? [this.firstRow, this.lastRow] : [this.firstCol, this.lastCol];
  }

  withSpan(dimension: Dimension, [first, last]: Span): CellRange {
    return dimension === "row"
      ? new CellRange(first, this.firstCol, last, this.lastCol)
      : new CellRange(this.firstRow, first, this.lastRow, last);
  }

  includes(ri: number, ci: number): boolean {
    return this.firstRow <= ri && ri <= this.lastRow && this.firstCol <= ci && ci <= this.lastCol;
  }

  contains(other: CellRange): boolean {
    // Two opposite corners are enough, because both ranges are rectangles.
    return this.includes(other.firstRow, other.firstCol) && this.includes(other.lastRow, other.lastCol);
  }

  equals(other: CellRange): boolean {
    return this.contains(other) && other.contains(this);
  }

  intersects(other: CellRange): boolean {
    return (
      this.firstRow <= other.lastRow &&
      other.firstRow <= this.lastRow &&
      this.firstCol <= other.lastCol &&
      other.firstCol <= this.lastCol
    );
  }

  /** The smallest range that holds both. */
  union(other: CellRange): CellRange {
    return new CellRange(
      Math.min(this.firstRow, other.firstRow),
      Math.min(this.firstCol, other.firstCol),
      Math.max(this.lastRow, other.lastRow),
      Math.max(this.lastCol, other.lastCol),
    );
  }

  /** What is left of this range when another one is cut out of it: up to four ranges. */
  without(hole: CellRange): CellRange[] {
    // Without this exit, rows 0–1 and a hole in rows 5–6 would give `beside` the span 5 to 1,
    // which the constructor would turn into 1–5.
    if (!this.intersects(hole)) return [this];
    const beside = this.withSpan("row", [
      Math.max(this.firstRow, hole.firstRow),
      Math.min(this.lastRow, hole.lastRow),
    ]);
    const around = (range: CellRange, dimension: Dimension) => {
      const [[first, last], [from, to]] = [range.span(dimension), hole.span(dimension)];
      const spans: Span[] = [
        [first, from - 1],
        [to + 1, last],
      ];
      // Empty pieces must go before `withSpan`: where the hole starts at the first row 0, the
      // piece above is 0 to -1, and sorting would make it a real range.
      return spans.filter(([start, end]) => start <= end).map((span) => range.withSpan(dimension, span));
    };
    // Rows above and below keep the full width; `beside` covers only the rows shared with the
    // hole, so no pieces overlap. Cutting rows and columns 1–2 out of 0–4 leaves rows 0 and 3–4
    // whole, and columns 0 and 3–4 in rows 1–2.
    return [...around(this, "row"), ...around(beside, "column")];
  }

  toString(): string {
    const first = formatAddress(this.firstCol, this.firstRow);
    return this.multiple() ? `${first}:${formatAddress(this.lastCol, this.lastRow)}` : first;
  }
}

export function indexesOf([first, last]: Span): number[] {
  return Array.from({ length: last - first + 1 }, (_, step) => first + step);
}

/** Joins spans that follow directly on each other: 1–2 and 3–4 become 1–4. */
export function joinSpans(pieces: Span[]): Span[] {
  const spans: Span[] = [];
  for (const [first, last] of pieces.toSorted(([a], [b]) => a - b)) {
    const before = spans.at(-1);
    // Only a span that starts right after the previous one extends it; overlapping ones such as
    // 1–3 and 2–5 stay separate.
    if (before?.[1] === first - 1) spans[spans.length - 1] = [before[0], last];
    else spans.push([first, last]);
  }
  return spans;
}
