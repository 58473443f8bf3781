import type { CellObject, WorkBook, WorkSheet } from "@e965/xlsx";
import { formatAddress } from "../../../../shared/workbook/address.ts";
import { canComputeFormula } from "../../../grid/formula/parseFormula.ts";
import type { ColumnTable, GridLoadResult, GridSheetData, RowTable } from "../../../grid/sheetRecord.ts";
import { alignAmounts, fitColumns, fitRow } from "./fitSheet.ts";
import { columnWidthPx, MIN_COLUMNS } from "./gridSizes.ts";

/** Converts a workbook of a format from before 2007 for the grid, with its texts, merged cells and column widths. */
export function convertPlainWorkbook({ SheetNames, Sheets }: WorkBook): GridLoadResult {
  const sheets = SheetNames.map((name) => convertPlainWorksheet(name, Sheets[name] ?? {}));
  return {
    sheets,
    maxLength: Math.max(0, ...sheets.map(({ rows }) => rows.len)),
    maxCols: Math.max(MIN_COLUMNS, ...sheets.map(({ cols }) => cols?.len ?? 0)),
  };
}

/** The sheet must have been read with the option `dense`, which puts the cells into rows. */
function convertPlainWorksheet(name: string, sheet: WorkSheet): GridSheetData {
  const merges = sheet["!merges"] ?? [];
  const settings = sheet["!cols"] ?? [];
  const rows: RowTable = { len: 0 };
  const cols: ColumnTable = { len: 0 };
  for (const [ri, row] of (sheet["!data"] ?? []).entries()) {
    for (const [ci, cell] of (row ?? []).entries()) {
      const text = lostText(cell) ?? cell?.w ?? String(cell?.v ?? "");
      if (text === "") continue;
      rows[ri] ??= { cells: {} };
      rows[ri].cells[ci] = { text };
      rows.len = Math.max(rows.len, ri + 1);
      cols.len = Math.max(cols.len, ci + 1);
    }
    if (rows[ri]) fitRow(rows[ri]);
  }
  for (const { e } of merges) {
    rows.len = Math.max(rows.len, e.r + 1);
    cols.len = Math.max(cols.len, e.c + 1);
  }
  for (let ci = 0; ci < cols.len; ci++) {
    const characters = settings[ci]?.width;
    if (characters !== undefined) cols[ci] = { width: columnWidthPx(characters) };
  }
  alignAmounts(rows, cols);
  fitColumns(rows, cols);
  const data: GridSheetData = { name, rows, cols };
  if (merges.length > 0)
    data.merges = merges.map(({ s, e }) => `${formatAddress(s.c, s.r)}:${formatAddress(e.c, e.r)}`);
  return data;
}

const TEXT_FUNCTION = /^(TEXT|CONCAT|CONCATENATE|LEFT|RIGHT|MID|UPPER|LOWER|PROPER|TRIM|SUBSTITUTE|REPT)$/;

/**
 * LibreOffice stores 0 as the result of every formula that gives a text. Such a cell gets its formula as text: the grid
 * computes it if it can, and shows the formula otherwise.
 */
function lostText(cell: CellObject | undefined): string | undefined {
  if (!cell?.f || cell.v !== 0 || !givesText(cell.f)) return undefined;
  return canComputeFormula(`=${cell.f}`) ? `=${cell.f}` : cell.f;
}

function givesText(formula: string): boolean {
  let outermost = formula.replace(/"[^"]*"/g, "");
  for (let before = ""; before !== outermost; ) {
    before = outermost;
    outermost = outermost.replace(/\([^()]*\)/g, "");
  }
  const choosesText = outermost === "IF" && /,"[^"]*","[^"]*"\)$/.test(formula);
  return outermost.includes("&") || TEXT_FUNCTION.test(outermost) || choosesText;
}
