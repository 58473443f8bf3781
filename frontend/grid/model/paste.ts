import type { StoredRow, ViewRow } from "../cells/address.ts";
import { CellRange, indexesOf } from "../cells/CellRange.ts";
import { isFormula } from "../formula/parseFormula.ts";
import { shiftReferences } from "../formula/references.ts";
import type { Cell, CellStyle } from "../sheetRecord.ts";
import { addStyle, dissolve, eachVisibleCell, mergesWithin } from "./formatting.ts";
import { growContent, type SheetContent } from "./SheetContent.ts";
import type { SheetModel } from "./SheetModel.ts";
import { seriesOf } from "./series.ts";
import { parseTsvRows } from "./tsv.ts";

export type PasteKind = "all" | "text" | "format";

/** A pasted table. A place that a merged cell covers is "covered"; one beyond the end of a short row is undefined. */
export interface PastedTable {
  rows: ({ text: string; style?: CellStyle } | "covered" | undefined)[][];
  /** The merged areas, counted from the table's first cell. */
  merges: CellRange[];
}

/** The visible cells of a range. They are read before anything is written, because the target may overlap them. */
interface Block {
  range: CellRange;
  rows: StoredRow[];
  cells: (Cell | undefined)[][];
  /** The merged areas, counted in visible rows from the block's first cell. */
  merges: CellRange[];
}

/** The place where copied cells are written: some columns, and visible rows, between which a filter may hide others. */
interface Target {
  rows: ViewRow[];
  range: CellRange;
}

function readBlock(model: SheetModel, range: CellRange): Block {
  const shown = model.visibleRows(range);
  const rows = shown.map((ri) => model.getDataRowIndex(ri));
  const columns = indexesOf(range.span("column"));
  const places = new Map(shown.map((ri, place) => [ri, place]));
  const merges = mergesWithin(model, range).map((area) => {
    const top = places.get(area.firstRow) ?? 0;
    const bottom = top + model.visibleRows(area).length - 1;
    return new CellRange(top, area.firstCol - range.firstCol, bottom, area.lastCol - range.firstCol);
  });
  const cells = rows.map((row) => columns.map((ci) => model.content.rows.getCell(row, ci)));
  return { range, rows, cells, merges };
}

function targetAt(model: SheetModel, top: ViewRow, left: number, rowCount: number, colCount: number): Target {
  const rows: ViewRow[] = [];
  for (let ri = top; rows.length < rowCount; ri++)
    if (!model.content.rowView.isFilteredOut(ri)) rows.push(ri);
  return { rows, range: new CellRange(top, left, rows.at(-1) ?? top, left + colCount - 1) };
}

/** Merges the pasted areas, except those that do not fit into the target or whose rows a filter or sort separates. */
function addMerges(content: SheetContent, { rows, range }: Target, areas: CellRange[]): void {
  const placed = areas.flatMap(({ firstRow, firstCol, lastRow, lastCol, rowCount }) => {
    const [top, bottom] = [rows[firstRow], rows[lastRow]];
    if (top === undefined || bottom !== top + rowCount - 1 || firstCol < 0 || lastCol >= range.colCount)
      return [];
    const shown = new CellRange(top, range.firstCol + firstCol, bottom, range.firstCol + lastCol);
    return content.rowView.storedRange(shown) ?? [];
  });
  content.merges = content.merges.with(placed);
}

function pasted(old: Cell | undefined, source: Cell | undefined, text: string, what: PasteKind) {
  if (what === "all") return source && (source.text === undefined ? source : { ...source, text });
  if (what === "text") return text === (old?.text ?? "") ? old : { ...old, text };
  const { style: _, ...rest } = old ?? {};
  return source?.style === undefined ? rest : { ...rest, style: source.style };
}

interface Tiling {
  /**
   * Which row and column of the copied block the target's first cell gets. The block repeats in all directions, so the
   * numbers are negative when the user fills cells above the block or to its left.
   */
  start: [row: number, column: number];
  /** Gives the text for a position, counted from the block's first cell. If missing, the block's texts repeat. */
  series?: (row: number, column: number) => string;
  /** Set if the cells were cut and not copied: their formulas then keep their references. */
  moved?: boolean;
}

const wrapped = (position: number, count: number) => ((position % count) + count) % count;

/** Writes the copied block into the target, repeated until the target is full. */
function writeBlock(
  model: SheetModel,
  content: SheetContent,
  block: Block,
  target: Target,
  what: PasteKind,
  { start: [firstRow, firstColumn], series, moved }: Tiling,
): void {
  const { range } = target;
  const [height, width] = [block.rows.length, block.range.colCount];
  growContent(content, range.lastRow + 1, range.lastCol + 1);
  target.rows.forEach((ri, down) => {
    const row = model.getDataRowIndex(ri);
    const blockRow = wrapped(firstRow + down, height);
    for (let across = 0; across < range.colCount; across++) {
      const ci = range.firstCol + across;
      const blockColumn = wrapped(firstColumn + across, width);
      const source = block.cells[blockRow]?.[blockColumn];
      let text = source?.text ?? "";
      if (!isFormula(text)) text = series?.(firstRow + down, firstColumn + across) ?? text;
      else if (!moved) {
        text = shiftReferences(
          text,
          row - (block.rows[blockRow] ?? 0),
          ci - block.range.firstCol - blockColumn,
        );
      }
      content.rows.setCell(row, ci, pasted(content.rows.getCell(row, ci), source, text, what));
    }
  });
  if (what === "text" || block.merges.length === 0) return;
  const areas: CellRange[] = [];
  for (let top = -wrapped(firstRow, height); top < target.rows.length; top += height) {
    for (let left = -wrapped(firstColumn, width); left < range.colCount; left += width) {
      for (const { firstRow, firstCol, lastRow, lastCol } of block.merges) {
        areas.push(new CellRange(top + firstRow, left + firstCol, top + lastRow, left + lastCol));
      }
    }
  }
  addMerges(content, target, areas);
}

/** Pastes the cells that were copied or cut in this grid. Returns false if merged cells at the target prevent it. */
export function paste(model: SheetModel, what: PasteKind): boolean {
  const { clipboard } = model;
  const block = clipboard && readBlock(model, clipboard.range);
  if (!block?.rows.length) return true;
  const moved = clipboard?.kind === "cut";
  const { range } = model.selector;
  const rowCount = Math.max(block.rows.length, moved ? 0 : model.visibleRows(range).length);
  const colCount = Math.max(block.range.colCount, moved ? 0 : range.colCount);
  const target = targetAt(model, range.firstRow, range.firstCol, rowCount, colCount);
  if (model.merges.touching(target.range).length > 0) return false;
  model.changeData((content) => {
    if (moved) {
      eachVisibleCell(model, block.range, (row, ci) => content.rows.setCell(row, ci, undefined));
      dissolve(model, content, mergesWithin(model, block.range));
    }
    writeBlock(model, content, block, target, moved ? "all" : what, { start: [0, 0], moved });
  });
  if (moved) model.clipboard = undefined;
  return true;
}

/** Continues the values of the selection in the range beside it. Returns false if merged cells there prevent it. */
export function autofill(model: SheetModel, range: CellRange): boolean {
  if (model.merges.touching(range).length > 0) return false;
  const block = readBlock(model, model.selector.range);
  if (block.rows.length === 0) return true;
  const target = { rows: model.visibleRows(range), range };
  const texts = block.cells.map((cells) => cells.map((cell) => cell?.text ?? ""));
  let tiling: Tiling;
  if (range.firstRow === block.range.firstRow) {
    const lines = texts.map(seriesOf);
    const start = range.firstCol - block.range.firstCol;
    tiling = { start: [0, start], series: (row, column) => lines[row]?.(column) ?? "" };
  } else {
    const lines = indexesOf([0, range.colCount - 1]).map((ci) => seriesOf(texts.map((row) => row[ci] ?? "")));
    const start = range.firstRow < block.range.firstRow ? -target.rows.length : block.rows.length;
    tiling = { start: [start, 0], series: (row, column) => lines[column]?.(row) ?? "" };
  }
  model.changeData((content) => writeBlock(model, content, block, target, "all", tiling));
  return true;
}

const widthOf = (rows: unknown[][]) => rows.reduce((widest, row) => Math.max(widest, row.length), 1);

/** Writes tab-separated text from the active cell on. Locked cells are passed over. */
export function pasteFromText(model: SheetModel, text: string): void {
  const lines = parseTsvRows(text);
  if (lines.length === 0) return;
  const { ri: top, ci: left } = model.activeCell;
  const { rows, range } = targetAt(model, top, left, lines.length, widthOf(lines));
  model.changeData((content) => {
    growContent(content, range.lastRow + 1, range.lastCol + 1);
    rows.forEach((ri, down) => {
      lines[down]?.forEach((field, across) => {
        const ci = left + across;
        if (model.canEditCell(ri, ci)) content.rows.setCellText(model.getDataRowIndex(ri), ci, field);
      });
    });
  });
}

/** Writes a table from the selection's first cell on. Merged areas in its way are dissolved. */
export function pasteTable(model: SheetModel, table: PastedTable): void {
  const { firstRow, firstCol } = model.selector.range;
  const target = targetAt(model, firstRow, firstCol, table.rows.length, widthOf(table.rows));
  model.changeData((content) => {
    growContent(content, target.range.lastRow + 1, target.range.lastCol + 1);
    dissolve(model, content, model.merges.touching(target.range));
    target.rows.forEach((ri, down) => {
      table.rows[down]?.forEach((slot, across) => {
        if (!slot) return;
        const cell =
          slot === "covered"
            ? undefined
            : { text: slot.text, ...(slot.style && { style: addStyle(content, slot.style) }) };
        content.rows.setCell(model.getDataRowIndex(ri), firstCol + across, cell);
      });
    });
    addMerges(content, target, table.merges);
  });
}
