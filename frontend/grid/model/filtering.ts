import { AutoFilter } from "../cells/AutoFilter.ts";
import type { CellRange } from "../cells/CellRange.ts";
import { RowView } from "../cells/RowView.ts";
import type { SortOrder } from "../sheetRecord.ts";
import type { CellPlace, SheetModel } from "./SheetModel.ts";
import { findParentSelectionRange } from "./selection.ts";

export interface FilterChoice {
  ci: number;
  /** Nothing leaves the rows in the order that they have. */
  order: SortOrder | undefined;
  /** The texts to keep; nothing keeps all. */
  values: readonly string[] | undefined;
}

/** Whether the cell has a filter's button. One that is merged down into the header row has it, too. */
export function isFilterHeader(model: SheetModel, { ri, ci }: CellPlace): boolean {
  const { autoFilter } = model.content;
  return (
    autoFilter !== undefined && ri <= autoFilter.range.firstRow && autoFilter.heads(model.areaAt(ri, ci))
  );
}

/** Switches the filter off, or on over the selection. */
export function toggleAutofilter(model: SheetModel): void {
  setFilter(model, model.content.autoFilter ? undefined : new AutoFilter(rangeToFilter(model)));
}

/** The selection, from the last row of its head on: columns that are merged over several rows begin below those. */
function rangeToFilter(model: SheetModel): CellRange {
  const table = selectedTable(model);
  const top = table.withSpan("row", [table.firstRow, table.firstRow]);
  const head = Math.max(table.firstRow, ...model.merges.touching(top).map(({ lastRow }) => lastRow));
  return table.withSpan("row", [Math.min(head, table.lastRow), table.lastRow]);
}

/** A header alone has nothing to filter. One cell stands for the block around it, and a row for what follows it. */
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
  // The copied rows now show other cells.
  model.clipboard = undefined;
}
