import type { Cell, ColumnTable, GridLoadResult, RowTable } from "../../../grid/sheetRecord.ts";
import { decodeText } from "../../../shell/decodeText.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { findDelimiter, splitCsv, withKnownLineEnds } from "./csv.ts";
import { CELL_PADDING_PX, MIN_COLUMNS } from "./gridSizes.ts";

const log = createLogger("loadCsv");

const SHEET_NAME = "Sheet1";
/** The widths follow the first rows only. */
const MEASURED_ROWS = 200;
/** A digit in the widest font that the grid may have by default. Narrower, and every column of numbers is cut. */
const CHARACTER_PX = 9;
const MIN_WIDTH_PX = 60;
const MAX_WIDTH_PX = 280;

/** Never fails: a file that cannot be read gives a sheet that says why. */
export function loadCsv(bytes: Uint8Array): GridLoadResult {
  try {
    return convertCsv(decodeText(bytes));
  } catch (error) {
    log.error("The text could not be read:", error);
    const text = error instanceof Error ? error.message : String(error);
    return resultOf({ len: 1, 0: { cells: { 0: { text } } } });
  }
}

const resultOf = (rows: RowTable): GridLoadResult => ({
  sheets: [{ name: SHEET_NAME, rows }],
  maxCols: MIN_COLUMNS,
});

function convertCsv(source: string): GridLoadResult {
  if (source === "") return resultOf({ len: 0 });
  const text = withKnownLineEnds(source);
  const [emptyLines = ""] = /^[\r\n]*/.exec(text) ?? [];
  const start = emptyLines.replaceAll("\r", "").length;
  if (emptyLines.length === text.length) return { ...resultOf({ len: start }), maxLength: start };

  const csvDelimiter = findDelimiter(text);
  const data = splitCsv(text, csvDelimiter);
  // Empty lines above the data keep it where a spreadsheet program shows it.
  const rows: RowTable = { len: start + data.length };
  let columnCount = 0;
  for (let ri = 0; ri < start; ri++) rows[ri] = { cells: {} };
  for (let index = 0; index < data.length; index++) {
    const cells = data[index] ?? [];
    columnCount = Math.max(columnCount, cells.length);
    rows[start + index] = { cells };
  }
  const cols: ColumnTable = { len: columnCount };
  for (let ci = 0; ci < columnCount; ci++) cols[ci] = { width: calculateColWidth(data, ci) };
  return {
    sheets: [{ name: SHEET_NAME, rows, cols }],
    maxLength: rows.len,
    maxCols: Math.max(MIN_COLUMNS, columnCount),
    csvDelimiter,
  };
}

export function calculateColWidth(rows: readonly Cell[][], ci: number): number {
  const lengths = rows.slice(0, MEASURED_ROWS).map((cells) => lengthOf(cells[ci]?.text ?? ""));
  // One more, or a short word of wide letters would lose its end.
  const width = (Math.max(...lengths) + 1) * CHARACTER_PX + CELL_PADDING_PX;
  return Math.round(Math.min(MAX_WIDTH_PX, Math.max(MIN_WIDTH_PX, width)));
}

/** In characters of the Latin kind: a Chinese one is twice as wide. */
function lengthOf(text: string): number {
  return text.length + (text.match(/[\u2e80-\uffdc]/g)?.length ?? 0);
}
