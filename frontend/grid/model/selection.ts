import { CellRange, type Dimension } from "../cells/CellRange.ts";
import type { CellPlace, SheetModel } from "./SheetModel.ts";

export type Direction = "left" | "up" | "right" | "down";

export function wholeSheet({ content }: SheetModel): CellRange {
  return new CellRange(0, 0, content.rows.len - 1, content.cols.len - 1);
}

/** A row of -1 selects the whole column, a column of -1 the whole row. */
export function selectRangeByStart(model: SheetModel, ri: number, ci: number): void {
  const all = wholeSheet(model);
  let range = model.areaAt(ri, ci);
  if (ri < 0) range = range.withSpan("row", all.span("row"));
  if (ci < 0) range = range.withSpan("column", all.span("column"));
  model.selector = { ri: Math.max(ri, 0), ci: Math.max(ci, 0), range };
}

/** Extends the selection from the active cell. An index of -1 stands for the last row or column. */
export function selectRangeByEnd(model: SheetModel, ri: number, ci: number): void {
  const { lastRow, lastCol } = wholeSheet(model);
  const { selector } = model;
  const range = new CellRange(selector.ri, selector.ci, ri < 0 ? lastRow : ri, ci < 0 ? lastCol : ci);
  model.selector = { ...selector, range: model.merges.union(range) };
}

export function selectRange(model: SheetModel, range: CellRange): void {
  model.selector = { ri: range.firstRow, ci: range.firstCol, range };
}

/** Whether exactly one cell or one merged area is selected. */
export function isSingleSelected(model: SheetModel): boolean {
  const { range } = model.selector;
  return model.areaAt(range.firstRow, range.firstCol).equals(range);
}

/** Whether whole columns or whole rows are selected. The whole sheet counts as columns. */
export function selectedLines(model: SheetModel): Dimension | undefined {
  const [{ range }, all] = [model.selector, wholeSheet(model)];
  if (range.rowCount === all.rowCount) return "column";
  return range.colCount === all.colCount ? "row" : undefined;
}

/** Corrects a selection that is now outside the sheet, in a filtered-out row or in a part of a merged area. */
export function mendSelection(model: SheetModel): void {
  const { lastRow, lastCol } = wholeSheet(model);
  const old = model.selector.range;
  const range = new CellRange(
    Math.min(old.firstRow, lastRow),
    Math.min(old.firstCol, lastCol),
    Math.min(old.lastRow, lastRow),
    Math.min(old.lastCol, lastCol),
  );
  const ci = Math.min(model.selector.ci, lastCol);
  let ri = Math.min(model.selector.ri, lastRow);
  if (model.content.rowView.isFilteredOut(ri)) {
    const { axis } = model.layout.rows;
    ri = axis.nextVisible(ri) ?? axis.previousVisible(ri) ?? ri;
  }
  const area = model.areaAt(ri, ci);
  model.selector = { ri, ci, range: range.includes(ri, ci) && !area.contains(range) ? range : area };
}

/** The visible cell beside `from`. A step right or down starts at the end of the selection, and so leaves it. */
export function stepFrom(model: SheetModel, from: CellPlace, direction: Direction): CellPlace {
  const { rows, cols } = model.layout;
  const { lastRow, lastCol } = model.selector.range;
  const { firstRow, firstCol } = model.areaAt(from.ri, from.ci);
  switch (direction) {
    case "left":
      return { ...from, ci: cols.axis.previousVisible(firstCol) ?? from.ci };
    case "up":
      return { ...from, ri: rows.axis.previousVisible(firstRow) ?? from.ri };
    case "right":
      return { ...from, ci: cols.axis.nextVisible(lastCol) ?? lastCol };
    case "down":
      return { ...from, ri: rows.axis.nextVisible(lastRow) ?? lastRow };
  }
}

export function hasCellBeside({ layout, selector }: SheetModel, side: "left" | "right"): boolean {
  const { axis } = layout.cols;
  const { firstCol, lastCol } = selector.range;
  return (side === "left" ? axis.previousVisible(firstCol) : axis.nextVisible(lastCol)) !== undefined;
}

/** The block of filled cells around the selection; undefined if exactly this block is selected already. */
export function findParentSelectionRange(model: SheetModel): CellRange | undefined {
  const all = wholeSheet(model);
  const hasText = ({ firstRow, firstCol, lastRow, lastCol }: CellRange) => {
    for (let ri = firstRow; ri <= lastRow; ri++) {
      for (let ci = firstCol; ci <= lastCol; ci++) if (model.getCellTextOrDefault(ri, ci) !== "") return true;
    }
    return false;
  };
  const widened = (start: CellRange, dimension: Dimension, step: -1 | 1) => {
    for (let range = start; ; ) {
      const index = range.span(dimension)[step < 0 ? 0 : 1] + step;
      const beside = range.withSpan(dimension, [index, index]);
      if (!all.contains(beside) || !hasText(beside)) return range;
      range = range.union(beside);
    }
  };
  for (let block = model.selector.range; ; ) {
    const taller = widened(widened(block, "row", -1), "row", 1);
    const next = widened(widened(taller, "column", -1), "column", 1);
    if (next === block) return block === model.selector.range ? undefined : model.merges.union(block);
    block = next;
  }
}

/** The cells that a drag of the fill handle to this cell would fill. */
export function autofillRange(range: CellRange, { ri, ci }: CellPlace): CellRange | undefined {
  if (ci < range.firstCol) return range.withSpan("column", [ci, range.firstCol - 1]);
  if (ri < range.firstRow) return range.withSpan("row", [ri, range.firstRow - 1]);
  if (ci > range.lastCol) return range.withSpan("column", [range.lastCol + 1, ci]);
  return ri > range.lastRow ? range.withSpan("row", [range.lastRow + 1, ri]) : undefined;
}
