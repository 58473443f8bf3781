import { columnLetters, formatAddress } from "../../../../shared/workbook/address.ts";
import { dateKindOf, dateText } from "../../../../shared/workbook/dateText.ts";
import { readHyperlinks } from "../../../../shared/workbook/readHyperlinks.ts";
import { isDatePattern } from "../../../../shared/workbook/readStyles.ts";
import {
  type Cell,
  cellsOf,
  type Workbook,
  type Worksheet,
} from "../../../../shared/workbook/readWorkbook.ts";
import {
  type Area,
  cellsIn,
  contains,
  parseArea,
  referencesOf,
} from "../../../../shared/workbook/references.ts";
import { childOf, childrenOf, isOn } from "../../../../shared/workbook/xml.ts";
import { canComputeFormula, parseFormula, type Token } from "../../../grid/formula/parseFormula.ts";
import type {
  ColumnTable,
  FilterRecord,
  Cell as GridCell,
  GridLoadResult,
  GridSheetData,
  RowTable,
} from "../../../grid/sheetRecord.ts";
import { alignAmounts } from "./fitSheet.ts";
import { readWorksheetBackgroundImage, readWorksheetImages } from "./gridImages.ts";
import { CELL_PADDING_PX, columnWidthPx, DEFAULT_ROW_HEIGHT_PX, MIN_COLUMNS } from "./gridSizes.ts";
import { StyleRegistry, styledCellToGridStyle } from "./gridStyles.ts";
import { collapseStyledValidations } from "./gridValidations.ts";

const DEFAULT_COLUMN_WIDTH_PX = 100;

export async function convertStyledWorkbook(workbook: Workbook): Promise<GridLoadResult> {
  const sheets = await Promise.all(workbook.sheets.map((sheet) => convertStyledWorksheet(workbook, sheet)));
  return {
    sheets,
    maxLength: Math.max(0, ...sheets.map(({ rows }) => rows.len)),
    maxCols: Math.max(MIN_COLUMNS, ...sheets.map(({ cols }) => cols?.len ?? 0)),
  };
}

async function convertStyledWorksheet(workbook: Workbook, sheet: Worksheet): Promise<GridSheetData> {
  const { root, merges } = sheet;
  const protection = childOf(root, "sheetProtection")?.attributes;
  const isProtected = isOn(protection?.sheet);
  const hyperlinks = readHyperlinks(sheet);
  const covered = coveredCells(sheet);
  const canCompute = computableFormulas(workbook, sheet);
  const styles = new StyleRegistry();
  const gridStyles = workbook.formats.map(styledCellToGridStyle);
  const rows: RowTable = { len: 0 };
  const cols: ColumnTable = { len: 0 };
  const cover = (ri: number, ci: number) => {
    rows.len = Math.max(rows.len, ri + 1);
    cols.len = Math.max(cols.len, ci + 1);
  };

  for (const cell of cellsOf(workbook, sheet)) {
    const { row: ri, column: ci, format } = cell;
    if (covered.has(`${ri}_${ci}`)) continue;
    const link = hyperlinks[`${ri}_${ci}`]?.link;
    // If the grid cannot compute a formula, the result that the file holds is shown.
    const isFormula = cell.formula && (cell.value === undefined || canCompute(cell));
    const text = isFormula ? `=${cell.formula}` : formatCellText(workbook, cell) || (link ?? "");
    const style = styles.add(gridStyles[format]);
    // On a protected sheet, only the cells that are marked as unlocked can be edited.
    const isFree = isProtected && workbook.formats[format]?.locked === false;
    if (text === "" && style === undefined && !isFree && !link) continue;
    const converted: GridCell = { text };
    if (style !== undefined) converted.style = style;
    if (isFree) converted.editable = true;
    rows[ri] ??= { cells: {} };
    rows[ri].cells[ci] = converted;
    cover(ri, ci);
  }
  for (const { row: ri, height } of sheet.rows) {
    if (height === undefined) continue;
    rows.len = Math.max(rows.len, ri + 1);
    const px = Math.round((height * 96) / 72);
    if (Math.abs(px - DEFAULT_ROW_HEIGHT_PX) >= 1) rows[ri] = { cells: {}, ...rows[ri], height: px };
  }
  for (const { bottom, right } of merges) cover(bottom, right);
  for (const { first, last, width } of sheet.columns) {
    if (width === undefined) continue;
    for (let ci = first; ci <= Math.min(last, cols.len - 1); ci++) cols[ci] = { width: columnWidthPx(width) };
  }
  alignAmounts(rows, cols);

  const { parts } = workbook;
  const sizes = {
    width: (ci: number) => (cols[ci]?.width ?? DEFAULT_COLUMN_WIDTH_PX) - CELL_PADDING_PX,
    height: (ri: number) => rows[ri]?.height ?? DEFAULT_ROW_HEIGHT_PX,
  };
  const listOf = (formula: string) => readList(workbook, sheet, formula);
  const data: GridSheetData = {
    name: sheet.name,
    rows,
    cols,
    styles: styles.getStyles(),
    merges: merges.filter(({ top, left, bottom, right }) => top < bottom || left < right).map(formatArea),
    freeze: readFreezeFromWorksheet(sheet),
    autofilter: readAutofilter(sheet),
    hyperlinks,
    validations: collapseStyledValidations(root, listOf),
    sheetProtection: isProtected ? protection : undefined,
    images: await readWorksheetImages(parts, sheet, sizes),
    backgroundImage: await readWorksheetBackgroundImage(parts, sheet),
  };
  return withoutEmpty(data);
}

/** The cells that merged areas hide. Of each area only the first cell is shown. */
function coveredCells({ rows, merges }: Worksheet): Set<string> {
  const last = rows.at(-1)?.row ?? 0;
  const cells = merges.flatMap((area) => {
    const [, ...others] = cellsIn({ ...area, bottom: Math.min(area.bottom, last) });
    return others.map(({ row, column }) => `${row}_${column}`);
  });
  return new Set(cells);
}

/** Removes the fields that are empty. Only `rows` and `cols` always stay. */
function withoutEmpty(data: GridSheetData): GridSheetData {
  const fields = Object.entries(data).filter(
    ([name, value]) => name === "rows" || name === "cols" || (value && Object.keys(value).length > 0),
  );
  return Object.fromEntries(fields) as unknown as GridSheetData;
}

/** Tells which formulas the grid computes rightly: it knows few functions, and takes a date for a text. */
function computableFormulas({ formats }: Workbook, { rows }: Worksheet): (cell: Cell) => boolean {
  const isDate = formats.map(({ numberFormat }) => isDatePattern(numberFormat));
  const dateColumns = new Set<number>();
  for (const { cells } of rows) {
    for (const { column, format } of cells) if (isDate[format]) dateColumns.add(column);
  }
  const readsDates = (token: Token) =>
    (token.kind === "cell" || token.kind === "range") &&
    [...dateColumns].some((column) => column >= token.range.firstCol && column <= token.range.lastCol);
  return ({ formula = "", format }) =>
    !isDate[format] && canComputeFormula(`=${formula}`) && !parseFormula(formula)?.some(readsDates);
}

function formatCellText({ formats }: Workbook, { value, format }: Cell): string {
  if (value === undefined) return "";
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  const kind = dateKindOf(formats[format]?.numberFormat);
  return typeof value === "number" && value >= 0 && kind ? dateText(value, kind) : String(value);
}

function readFreezeFromWorksheet(sheet: Worksheet): string | undefined {
  const { rows, columns } = sheet.frozen;
  return rows + columns > 0 ? formatAddress(columns, rows) : undefined;
}

function readAutofilter({ root }: Worksheet): FilterRecord | undefined {
  const filter = childOf(root, "autoFilter");
  const ref = filter?.attributes.ref;
  if (!ref) return undefined;
  const [condition] = childrenOf(childOf(filter, "sortState"), "sortCondition");
  const sorted = parseArea(condition?.attributes.ref ?? "");
  const order = isOn(condition?.attributes.descending) ? "desc" : "asc";
  return { ref, filters: [], ...(sorted && { sort: { ci: sorted.left, order } }) };
}

function formatArea({ top, left, bottom, right }: Area): string {
  return `${columnLetters(left)}${top + 1}:${columnLetters(right)}${bottom + 1}`;
}

/**
 * The texts that a cell's drop-down list offers. `formula` is the range of the cells that hold them, or a name for it.
 */
function readList(workbook: Workbook, sheet: Worksheet, formula: string): string[] {
  const named = workbook.names.find(({ name }) => name === formula)?.formula ?? formula;
  const [area] = referencesOf(named);
  const source = workbook.sheets.find(({ name }) => name === (area?.sheet ?? sheet.name));
  if (!area || !source) return [];
  const cells = [...cellsOf(workbook, source)].filter(({ row, column }) => contains(area, row, column));
  return cells.map((cell) => String(cell.value ?? "")).filter((text) => text !== "");
}
