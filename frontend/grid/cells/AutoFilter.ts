import type { ColumnFilter, FilterRecord } from "../sheetRecord.ts";
import { type StoredRow, storedRow } from "./address.ts";
import { CellRange, type Dimension } from "./CellRange.ts";
import type { Renumbering } from "./Renumbering.ts";
import type { Results } from "./Rows.ts";

type Sort = FilterRecord["sort"];

/** A filter that is on: its range, what each column lets through, and the sort. Immutable. */
export class AutoFilter {
  readonly range: CellRange;
  readonly filters: readonly ColumnFilter[];
  readonly sort: Sort;

  constructor(range: CellRange, filters: readonly ColumnFilter[] = [], sort?: Sort) {
    this.range = range;
    this.filters = filters;
    this.sort = sort;
  }

  static from({ ref = "", filters, sort }: FilterRecord): AutoFilter | undefined {
    const range = CellRange.parse(ref);
    return range && new AutoFilter(range, filters, sort);
  }

  /** Whether a cell or a merged area lies in the filter's header row, in which every column has a filter button. */
  heads(area: CellRange): boolean {
    const { firstRow, firstCol, lastCol } = this.range;
    const isInRow = area.firstRow <= firstRow && firstRow <= area.lastRow;
    return isInRow && firstCol <= area.firstCol && area.firstCol <= lastCol;
  }

  /** Whether the column is filtered or sorted. */
  isUsed(ci: number): boolean {
    return this.getFilter(ci) !== undefined || this.sort?.ci === ci;
  }

  getFilter(ci: number): ColumnFilter | undefined {
    return this.filters.find((filter) => filter.ci === ci);
  }

  /** The different results in a column below the header, each with the rows that have it. */
  items(ci: number, results: Results): Map<string, StoredRow[]> {
    const items = new Map<string, StoredRow[]>();
    const last = Math.min(this.range.lastRow, results.len - 1);
    for (let ri = this.range.firstRow + 1; ri <= last; ri++) {
      const text = results.cellRender(storedRow(ri), ci);
      const rows = items.get(text);
      if (rows) rows.push(storedRow(ri));
      else items.set(text, [storedRow(ri)]);
    }
    return items;
  }

  /** If `value` is undefined, the column lets all rows through. */
  withFilter(ci: number, value: readonly string[] | undefined): AutoFilter {
    const others = this.filters.filter((filter) => filter.ci !== ci);
    return new AutoFilter(this.range, value ? [...others, { ci, operator: "in", value }] : others, this.sort);
  }

  withSort(sort: Sort): AutoFilter {
    return new AutoFilter(this.range, this.filters, sort);
  }

  /** The filter after a renumbering. Undefined, and so off, if its header row or all of its columns are gone. */
  renumbered(dimension: Dimension, change: Renumbering): AutoFilter | undefined {
    const span = change.span(this.range.span(dimension));
    if (!span) return undefined;
    const range = this.range.withSpan(dimension, span);
    if (dimension === "row") {
      const hasHeader = change.index(this.range.firstRow) !== undefined;
      return hasHeader ? new AutoFilter(range, this.filters, this.sort) : undefined;
    }
    const follow = <Rule extends { ci: number }>(rule: Rule): Rule[] => {
      const ci = change.index(rule.ci);
      return ci !== undefined && range.includes(range.firstRow, ci) ? [{ ...rule, ci }] : [];
    };
    return new AutoFilter(range, this.filters.flatMap(follow), this.sort && follow(this.sort)[0]);
  }

  getData(): FilterRecord {
    return { ref: String(this.range), filters: this.filters, ...(this.sort && { sort: this.sort }) };
  }
}
