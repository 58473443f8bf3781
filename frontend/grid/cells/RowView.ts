import type { SortOrder } from "../sheetRecord.ts";
import type { AutoFilter } from "./AutoFilter.ts";
import { type StoredRow, storedRow, type ViewRow } from "./address.ts";
import { readAmount } from "./amount.ts";
import { CellRange } from "./CellRange.ts";
import { Merges } from "./Merges.ts";
import type { Results } from "./Rows.ts";

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/**
 * Which stored row is shown at which place, after filtering and sorting. A filtered-out row keeps its number but takes
 * no space; the other rows share out the remaining numbers in sorted order. Immutable: editing a cell does not move its
 * row.
 */
export class RowView {
  static readonly plain = new RowView();

  /** The first row below the filter's header. The three arrays that follow begin with this row. */
  #first = 0;
  #filteredOut = new Uint8Array();
  #storedRows = new Int32Array();
  #viewRows = new Int32Array();
  readonly #shownMerges = new WeakMap<Merges, Merges>();

  static of(filter: AutoFilter | undefined, results: Results): RowView {
    if (!filter || (filter.filters.length === 0 && !filter.sort)) return RowView.plain;
    const view = new RowView();
    const first = filter.range.firstRow + 1;
    const count = Math.max(0, Math.min(filter.range.lastRow + 1, results.len) - first);
    const rules = filter.filters.map(({ ci, value }) => ({ ci, kept: new Set(value) }));
    const passing: StoredRow[] = [];
    view.#first = first;
    view.#filteredOut = new Uint8Array(count);
    for (let step = 0; step < count; step++) {
      const ri = storedRow(first + step);
      if (rules.every(({ ci, kept }) => kept.has(results.cellRender(ri, ci)))) passing.push(ri);
      else view.#filteredOut[step] = 1;
    }
    const { sort } = filter;
    if (sort?.order !== "asc" && sort?.order !== "desc") return view;
    view.#storedRows = new Int32Array(count).map((_, step) => first + step);
    view.#viewRows = view.#storedRows.slice();
    const texts = passing.map((ri) => results.cellRender(ri, sort.ci));
    sortedPlaces(texts, sort.order).forEach((place, rank) => {
      const [slot, shown] = [passing[rank] as number, passing[place] as number];
      view.#storedRows[slot - first] = shown;
      view.#viewRows[shown - first] = slot;
    });
    return view;
  }

  isFilteredOut(ri: ViewRow): boolean {
    return this.#filteredOut[ri - this.#first] === 1;
  }

  stored(ri: ViewRow): StoredRow {
    return storedRow(this.#storedRows[ri - this.#first] ?? ri);
  }

  shownAt(ri: StoredRow): ViewRow {
    return this.#viewRows[ri - this.#first] ?? (ri as number);
  }

  /** Turns a range of shown rows into stored rows; undefined if the sort has scattered or reordered them. */
  storedRange(range: CellRange): CellRange | undefined {
    const first = this.stored(range.firstRow);
    if (this.#runLength(first, range.rowCount) < range.rowCount) return undefined;
    return range.withSpan("row", [first, first + range.rowCount - 1]);
  }

  /**
   * The merged areas as a sorted sheet shows them. An area moves with its first row, and covers only those of its other
   * rows that still follow directly.
   */
  shownMerges(merges: Merges): Merges {
    if (this.#storedRows.length === 0) return merges;
    let shown = this.#shownMerges.get(merges);
    if (!shown) {
      const areas = merges.list.map(({ firstRow, firstCol, lastCol, rowCount }) => {
        const top = this.shownAt(storedRow(firstRow));
        return new CellRange(
          top,
          firstCol,
          top + this.#runLength(storedRow(firstRow), rowCount) - 1,
          lastCol,
        );
      });
      shown = new Merges(areas);
      this.#shownMerges.set(merges, shown);
    }
    return shown;
  }

  #runLength(first: StoredRow, most: number): number {
    const top = this.shownAt(first);
    let length = 1;
    while (length < most && this.stored(top + length) === first + length) length++;
    return length;
  }
}

/**
 * The indexes of the texts in sorted order. Amounts are compared by value and, in ascending order, come before other
 * texts. Blank texts come last in both orders, and equal texts keep their order. Numbers that are too long to differ in
 * value are compared as texts.
 */
function sortedPlaces(texts: string[], order: SortOrder): number[] {
  const sign = order === "asc" ? 1 : -1;
  const filled: number[] = [];
  const blank: number[] = [];
  const amounts = new Float64Array(texts.length);
  texts.forEach((text, place) => {
    (text.trim() === "" ? blank : filled).push(place);
    const amount = readAmount(text);
    amounts[place] = Number.isNaN(amount) ? Number.POSITIVE_INFINITY : amount;
  });
  const { compare } = collator;
  filled.sort((a, b) => {
    // Texts that are no amounts have the value infinity. The difference of two of them is NaN, so `compare` decides.
    const difference = (amounts[a] as number) - (amounts[b] as number);
    return sign * (difference || compare(texts[a] as string, texts[b] as string));
  });
  return filled.concat(blank);
}
