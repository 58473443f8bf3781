import { AutoFilter } from "../cells/AutoFilter.ts";
import { RowView } from "../cells/RowView.ts";
import type { SortOrder } from "../sheetRecord.ts";
import type { SheetModel } from "./SheetModel.ts";

export interface FilterChoice {
  ci: number;
  order: SortOrder | undefined;
  /** The texts to keep; nothing keeps all. */
  values: readonly string[] | undefined;
}

/** Switches the filter off, or on over the selection. */
export function toggleAutofilter(model: SheetModel): void {
  setFilter(model, model.content.autoFilter ? undefined : new AutoFilter(model.selector.range));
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
