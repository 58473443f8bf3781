import { cellKey, storedRow } from "../cells/address.ts";
import { type Dimension, indexesOf, type Span } from "../cells/CellRange.ts";
import { deletion, insertion, movement, type Renumbering } from "../cells/Renumbering.ts";
import { RowView } from "../cells/RowView.ts";
import { followReferences } from "../formula/references.ts";
import type { Hyperlink } from "../sheetRecord.ts";
import type { SheetContent } from "./SheetContent.ts";
import type { SheetModel } from "./SheetModel.ts";
import { selectedLines, selectRange, wholeSheet } from "./selection.ts";

/** Inserts rows or columns before the selection. */
export function insertLines(model: SheetModel, dimension: Dimension, count = 1): void {
  const { firstRow, firstCol } = model.selector.range;
  const at = dimension === "row" ? model.getDataRowIndex(firstRow) : firstCol;
  renumber(model, dimension, insertion(at, count));
}

/** Deletes the selected columns or rows. Rows that a filter hides are kept, even in the middle of the selection. */
export function deleteLines(model: SheetModel, dimension: Dimension): void {
  const { range } = model.selector;
  const indexes =
    dimension === "row"
      ? model.visibleRows(range).map((ri) => model.getDataRowIndex(ri))
      : indexesOf(range.span("column"));
  if (indexes.length > 0) renumber(model, dimension, deletion(indexes));
}

/**
 * Moves rows or columns into the gap before `insertAt`. Does nothing if only a sort has brought the rows together,
 * because they are then no block that could be moved.
 */
export function moveLines(model: SheetModel, dimension: Dimension, span: Span, insertAt: number): void {
  const selected = model.selector.range.withSpan(dimension, span);
  const stored = dimension === "row" ? model.content.rowView.storedRange(selected) : selected;
  const gap = dimension === "row" ? model.getDataRowIndex(insertAt) : insertAt;
  const change = stored && movement(span, insertAt) && movement(stored.span(dimension), gap);
  if (!stored || !change) return;
  renumber(model, dimension, change);
  const landed = change.index(stored.span(dimension)[0]) ?? 0;
  const first = dimension === "row" ? model.content.rowView.shownAt(storedRow(landed)) : landed;
  selectRange(model, selected.withSpan(dimension, [first, first + span[1] - span[0]]));
}

/**
 * Inserts, deletes or moves rows or columns. Formulas, merged areas, links, validations and the filter follow their
 * cells; pictures and the frozen part stay where they are.
 */
function renumber(model: SheetModel, dimension: Dimension, change: Renumbering): void {
  model.changeData((content) => {
    if (dimension === "row") {
      content.rows = content.rows.withRowsRenumbered(change);
    } else {
      content.rows = content.rows.withColumnsRenumbered(change);
      content.cols = content.cols.renumbered(change);
    }
    const { rows } = content;
    rows.each((ri, { cells }) => {
      for (const key in cells) {
        rows.setCellText(ri, Number(key), followReferences(cells[key]?.text ?? "", dimension, change));
      }
    });
    content.merges = content.merges.renumbered(dimension, change);
    content.validations = content.validations.renumbered(dimension, change);
    content.hyperlinks = remapHyperlinks(content, dimension, change);
    content.autoFilter = content.autoFilter?.renumbered(dimension, change);
    content.rowView = RowView.of(content.autoFilter, model.formulas.inTime());
  });
  model.clipboard = undefined;
}

function remapHyperlinks({ hyperlinks }: SheetContent, dimension: Dimension, change: Renumbering) {
  const moved = new Map<string, Hyperlink>();
  for (const [key, link] of hyperlinks) {
    if (!/^\d+_\d+$/.test(key)) continue;
    const [row, column] = key.split("_").map(Number) as [number, number];
    const [ri, ci] = dimension === "row" ? [change.index(row), column] : [row, change.index(column)];
    if (ri !== undefined && ci !== undefined) moved.set(cellKey(storedRow(ri), ci), link);
  }
  return moved;
}

/**
 * Sets the size of a row or column, given in pixels on the screen. If it is selected, all selected ones get this size.
 * Exception: while whole rows are selected, resizing a column changes only that column, and the other way round.
 */
export function resizeLines(model: SheetModel, dimension: Dimension, index: number, shownSize: number): void {
  const [{ range }, all] = [model.selector, wholeSheet(model)];
  const [first, last] = range.span(dimension);
  const crosses = last - first === all.span(dimension)[1] && !range.equals(all);
  const span: Span = first <= index && index <= last && !crosses ? [first, last] : [index, index];
  const size = Math.round(shownSize / model.layout.zoom);
  model.changeData((content) => {
    if (dimension === "column") {
      content.cols = content.cols.with(indexesOf(span), (old) => ({ ...old, width: size }));
      return;
    }
    for (const ri of model.visibleRows(range.withSpan("row", span))) {
      content.rows.setHeight(model.getDataRowIndex(ri), size);
    }
  });
}

export function isHidden(model: SheetModel, dimension: Dimension, index: number): boolean {
  const { rows, cols } = model.content;
  return (dimension === "row" ? rows.get(model.getDataRowIndex(index)) : cols.get(index))?.hide === true;
}

/** Hides the selected whole columns or rows, but never all: no header would be left from which to show them again. */
export function hideRowsOrCols(model: SheetModel): void {
  const dimension = selectedLines(model);
  if (!dimension) return;
  const { range } = model.selector;
  const { axis } = model.layout.track(dimension);
  if (axis.size(...range.span(dimension)) === axis.total) return;
  setHidden(
    model,
    dimension,
    dimension === "row" ? model.visibleRows(range) : indexesOf(range.span(dimension)),
    true,
  );
}

/** The hidden rows or columns between a visible one and the visible one before it. */
export function hiddenBefore(model: SheetModel, dimension: Dimension, index: number): number[] {
  const previous = model.layout.track(dimension).axis.previousVisible(index) ?? -1;
  return indexesOf([previous + 1, index - 1]).filter((each) => isHidden(model, dimension, each));
}

export function unhideRowsOrCols(model: SheetModel, dimension: Dimension, before: number): void {
  setHidden(model, dimension, hiddenBefore(model, dimension, before), false);
}

function setHidden(model: SheetModel, dimension: Dimension, indexes: number[], hide: boolean): void {
  model.changeQuietly((content) => {
    if (dimension === "row") for (const ri of indexes) content.rows.setHide(model.getDataRowIndex(ri), hide);
    else
      content.cols = content.cols.with(indexes, ({ hide: _, ...rest }) => (hide ? { ...rest, hide } : rest));
  });
}

export function freezeIsActive({ content }: SheetModel): boolean {
  return content.freeze[0] > 0 || content.freeze[1] > 0;
}

export function setFreeze(model: SheetModel, rows: number, columns: number): void {
  model.changeData((content) => {
    content.freeze = [rows, columns];
  });
}

/**
 * How many rows and columns to freeze: those above and to the left of the active cell. In A1 it is the first row, or
 * the first column if that is selected. They never take more than two thirds of the view, so that there is room to
 * scroll the rest.
 */
export function freezeSplitFromSelector(model: SheetModel): [rows: number, columns: number] {
  const lines = selectedLines(model);
  const { ri, ci } = model.activeCell;
  const fitting = (dimension: Dimension, wanted: number) => {
    const { axis, area } = model.layout.track(dimension);
    return Math.min(wanted, Math.max(1, axis.indexAt((area * 2) / 3)));
  };
  const rows = lines === "column" ? 0 : fitting("row", ri);
  const columns = lines === "row" ? 0 : fitting("column", ci);
  if (rows > 0 || columns > 0) return [rows, columns];
  return lines === "column" && model.selector.range.colCount === 1 ? [0, 1] : [1, 0];
}
