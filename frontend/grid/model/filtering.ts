import { AutoFilter } from "../cells/AutoFilter.ts";
import type { CellRange } from "../cells/CellRange.ts";
import { RowView } from "../cells/RowView.ts";
import type { SortOrder } from "../sheetRecord.ts";
import type { SheetModel } from "./SheetModel.ts";
import { findParentSelectionRange } from "./selection.ts";

export interface FilterChoice {
  ci: number;
  order: SortOrder | undefined;
  /** The texts to keep; nothing keeps all. */
  values: readonly string[] | undefined;
}

/** Switches the filter off, or on over the selection. */
export function toggleAutofilter(model: SheetModel): void {
  setFilter(model, model.content.autoFilter ? undefined : new AutoFilter(rangeToFilter(model)));
}

/** A header alone has nothing to filter. One cell stands for the block around it, and a row for what follows it. */
function rangeToFilter(model: SheetModel): CellRange {
  const { range } = model.selector;
  if (range.rowCount > 1) return range;
  const block = findParentSelectionRange(model) ?? range;
  return range.multiple() ? range.withSpan("row", [range.firstRow, block.lastRow]) : block;
}

export function sortFilterChange(model: SheetModel, { ci, order, values }: FilterChoice): void {
  setFilter(model, model.content.autoFilter?.withFilter(ci, values).withSort(order && { ci, order }));
  model.scrollToFilterHeader();
}

function setFilter(model: SheetModel, filter: AutoFilter | undefined): void {
  model.changeData((content) => {
    content.autoFilter = filter;
    content.rowView = RowView.of(filter, content.rows);
  });
  // Its rows now show other cells.
  model.clipboard = undefined;
}
