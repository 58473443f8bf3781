import { AutoFilter } from "../cells/AutoFilter.ts";
import type { CellRange } from "../cells/CellRange.ts";
import { RowView } from "../cells/RowView.ts";
import type { SortOrder } from "../sheetRecord.ts";
import type { CellPlace, SheetModel } from "./SheetModel.ts";
import { findParentSelectionRange } from "./selection.ts";

export interface FilterChoice {
  ci: number;
  /** Undefined leaves the rows in their present order. */
  order: SortOrder | undefined;
  /** The texts whose rows stay visible; undefined shows all rows. */
  values: readonly string[] | undefined;
}

/** Whether the cell has a filter button. So has a cell above the header that is merged with the header cell. */
export function isFilterHeader(model: SheetModel, { ri, ci }: CellPlace): boolean {
  const { autoFilter } = model.content;
  return (
    autoFilter !== undefined && ri <= autoFilter.range.firstRow && autoFilter.heads(model.areaAt(ri, ci))
  );
}

/** Switches the filter off. If there is none, switches one on for the selected table. */
export function toggleAutofilter(model: SheetModel): void {
  setFilter(model, model.content.autoFilter ? undefined : new AutoFilter(rangeToFilter(model)));
}

/**
 * The range for a new filter. If header cells are merged over several rows, the last of these rows becomes the filter's
 * header.
 */
function rangeToFilter(model: SheetModel): CellRange {
  const table = selectedTable(model);
  const top = table.withSpan("row", [table.firstRow, table.firstRow]);
  const head = Math.max(table.firstRow, ...model.merges.touching(top).map(({ lastRow }) => lastRow));
  return table.withSpan("row", [Math.min(head, table.lastRow), table.lastRow]);
}

/**
 * The table that the user means by the selection. For one cell it is the filled block around it; for one row it is that
 * row as the header, with the filled rows below it.
 */
function selectedTable(model: SheetModel): CellRange {
  const { range } = model.selector;
  if (range.rowCount > 1) return range;
  const block = findParentSelectionRange(model) ?? range;
  return range.multiple() ? range.withSpan("row", [range.firstRow, block.lastRow]) : block;
}

export function sortFilterChange(model: SheetModel, { ci, order, values }: FilterChoice): void {
  const filter = model.content.autoFilter?.withFilter(ci, values);
  setFilter(model, order ? filter?.withSort({ ci, order }) : filter);
  model.scrollToFilterHeader();
}

function setFilter(model: SheetModel, filter: AutoFilter | undefined): void {
  model.changeData((content) => {
    content.autoFilter = filter;
    content.rowView = RowView.of(filter, model.formulas.inTime());
  });
  // The copied range is given in rows as they are shown. After filtering or sorting, other cells would be pasted.
  model.clipboard = undefined;
}
