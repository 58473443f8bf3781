import { CellRange, indexesOf } from "../../../frontend/grid/cells/CellRange.ts";
import { SheetModel } from "../../../frontend/grid/model/SheetModel.ts";
import { selectRange } from "../../../frontend/grid/model/selection.ts";
import { sheetOf } from "./sheets.ts";

/** A sheet without a page, with 500 by 300 pixels for its headers and cells. */
export function modelOf(...record: Parameters<typeof sheetOf>): SheetModel {
  const view = { width: () => 500, height: () => 336 };
  const model = new SheetModel("Sheet1", { view, showToolbar: false, showTabBar: false });
  model.viewport.measure();
  return model.setData(sheetOf(...record));
}

export const range = (ref: string) => CellRange.parse(ref) as CellRange;

export function select(model: SheetModel, ref: string): SheetModel {
  selectRange(model, range(ref));
  return model;
}

/** What the user sees of a range: a line for each visible row, with "|" between the cells. */
export function seen(model: SheetModel, ref: string): string[] {
  const columns = indexesOf(range(ref).span("column"));
  return model
    .visibleRows(range(ref))
    .map((ri) => columns.map((ci) => model.getCellTextOrDefault(ri, ci)).join("|"));
}
