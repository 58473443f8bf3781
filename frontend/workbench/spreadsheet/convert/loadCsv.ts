import type { ColumnTable, GridLoadResult, RowRecord, RowTable } from "../../../grid/sheetRecord.ts";
import { decodeText } from "../../../shell/decodeText.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { findDelimiter, splitCsv, withKnownLineEnds } from "./csv.ts";
import { alignAmounts, fitColumns, fitRow } from "./fitSheet.ts";
import { MIN_COLUMNS } from "./gridSizes.ts";

const log = createLogger("loadCsv");

const SHEET_NAME = "Sheet1";

/** Reads a CSV file. Never throws: a file that cannot be read gives a sheet that says why. */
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
  const { rows: data, tallRows } = splitCsv(text, csvDelimiter);
  // Empty lines above the data become empty rows, so that it stands in the same rows as in a spreadsheet program.
  const rows: RowTable = { len: start + data.length };
  let columnCount = 0;
  for (let ri = 0; ri < start; ri++) rows[ri] = { cells: {} };
  for (let index = 0; index < data.length; index++) {
    const cells = data[index] ?? [];
    columnCount = Math.max(columnCount, cells.length);
    rows[start + index] = { cells };
  }
  const cols: ColumnTable = { len: columnCount };
  alignAmounts(rows, cols);
  fitColumns(rows, cols);
  for (const index of tallRows) fitRow(rows[start + index] as RowRecord);
  return {
    sheets: [{ name: SHEET_NAME, rows, cols }],
    maxLength: rows.len,
    maxCols: Math.max(MIN_COLUMNS, columnCount),
    csvDelimiter,
  };
}
