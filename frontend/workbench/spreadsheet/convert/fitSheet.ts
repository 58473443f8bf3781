import { isNumberName, readAmount } from "../../../grid/cells/amount.ts";
import type { ColumnTable, RowRecord, RowTable } from "../../../grid/sheetRecord.ts";
import { CELL_PADDING_PX, DEFAULT_ROW_HEIGHT_PX } from "./gridSizes.ts";

/** How many rows are measured at the beginning of a list, and as many at its end, where the totals are. */
const LOOKED_AT_ROWS = 200;
/**
 * The width of a digit in the widest font that the grid may have by default. With less, every column of numbers would
 * be cut off.
 */
const CHARACTER_PX = 9;
const MIN_WIDTH_PX = 60;
const MAX_WIDTH_PX = 280;
const LINE_PX = 17;
const MOST_LINES = 8;

/** Marks the columns that hold amounts. The grid aligns these to the right. */
export function alignAmounts(rows: RowTable, cols: ColumnTable): void {
  for (let ci = 0; ci < cols.len; ci++)
    if (holdsAmounts(textsOf(rows, ci))) cols[ci] = { ...cols[ci], holdsAmounts: true };
}

/** Makes each column as wide as its texts need, unless the file gives its width. */
export function fitColumns(rows: RowTable, cols: ColumnTable): void {
  for (let ci = 0; ci < cols.len; ci++)
    cols[ci] = { width: calculateColWidth(textsOf(rows, ci)), ...cols[ci] };
}

/** Makes a row as high as the text with the most lines. */
export function fitRow(row: RowRecord): void {
  let lines = 1;
  for (const { text = "" } of Object.values(row.cells)) lines = Math.max(lines, text.split("\n").length);
  if (lines > 1) row.height = DEFAULT_ROW_HEIGHT_PX + (Math.min(lines, MOST_LINES) - 1) * LINE_PX;
}

/** The texts that a column has in its first and its last rows. */
function textsOf(rows: RowTable, ci: number): string[] {
  const texts: string[] = [];
  for (let ri = 0; ri < rows.len; ri++) {
    if (ri === LOOKED_AT_ROWS) ri = Math.max(ri, rows.len - LOOKED_AT_ROWS);
    const text = rows[ri]?.cells[ci]?.text;
    if (text) texts.push(text);
  }
  return texts;
}

function calculateColWidth(texts: string[]): number {
  const longest = texts.reduce((most, text) => Math.max(most, ...text.split("\n").map(lengthOf)), 0);
  // Room for one more character, or a short word of wide letters would lose its end.
  const width = (longest + 1) * CHARACTER_PX + CELL_PADDING_PX;
  return Math.round(Math.min(MAX_WIDTH_PX, Math.max(MIN_WIDTH_PX, width)));
}

/** The length of a text in Latin characters. A Chinese one is twice as wide. */
function lengthOf(text: string): number {
  return text.length + (text.match(/[\u2e80-\uffdc]/g)?.length ?? 0);
}

/**
 * Whether most of a column's texts are amounts. A formula counts as one, except in the form ="0000001", which gives a
 * text.
 */
function holdsAmounts(texts: string[]): boolean {
  const isAmount = (text: string) =>
    /^=(?!")/.test(text) || (!isNumberName(text) && !Number.isNaN(readAmount(text)));
  return texts.filter(isAmount).length > texts.length / 2;
}
