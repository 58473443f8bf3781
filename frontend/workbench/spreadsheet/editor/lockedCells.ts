import { formatsOfEmptyCells } from "../xlsx/formatsOfEmptyCells.ts";
import type { Workbook, Worksheet } from "../xlsx/readWorkbook.ts";
import { type Area, contains, isOneCell, parseArea } from "../xlsx/references.ts";
import { childOf, childrenOf, isOn } from "../xlsx/xml.ts";

export type LockedReason = "arrayFormula" | "table" | "protected";

export interface LockedArea extends Area {
  reason: LockedReason;
}

/**
 * What cannot be edited cell by cell: the range of an array formula is one formula, and the part that describes a
 * table repeats the texts of its header and its totals.
 */
export function lockedAreas({ rows, tables }: Worksheet): LockedArea[] {
  const areas: LockedArea[] = [];
  for (const { cells } of rows) {
    for (const { formula } of cells) {
      const area = formula?.kind === "array" ? parseArea(formula.ref ?? "") : undefined;
      if (area && !isOneCell(area)) areas.push({ ...area, reason: "arrayFormula" });
    }
  }
  for (const { top, left, bottom, right, hasHeader, hasTotals } of tables) {
    if (hasHeader) areas.push({ top, left, bottom: top, right, reason: "table" });
    if (hasTotals) areas.push({ top: bottom, left, bottom, right, reason: "table" });
  }
  return areas;
}

/**
 * Tells which cells of a protected sheet are locked, as all are whose format does not say otherwise and that lie in no
 * range which everybody may edit.
 */
export function protectedCells(
  { formats }: Workbook,
  sheet: Worksheet,
  columnCount: number,
): ((row: number, column: number) => boolean) | undefined {
  if (!isOn(childOf(sheet.root, "sheetProtection")?.attributes.sheet)) return undefined;
  const isLocked = (format: number) => formats[format]?.locked ?? true;
  const { ofRows, ofColumns } = formatsOfEmptyCells(sheet, columnCount);
  const formatOf = (row: number, column: number) => ofRows.get(row) ?? ofColumns[column] ?? 0;
  /** The cells that differ from their row or column. */
  const others = new Set<number>();
  for (const { row, cells } of sheet.rows)
    for (const { column, format } of cells)
      if (isLocked(format) !== isLocked(formatOf(row, column))) others.add(row * columnCount + column);
  const free = childrenOf(childOf(sheet.root, "protectedRanges"), "protectedRange")
    .filter(({ attributes: { password, hashValue } }) => !password && !hashValue)
    .flatMap(({ attributes: { sqref = "" } }) => sqref.split(" ").flatMap((ref) => parseArea(ref) ?? []));
  return (row, column) =>
    isLocked(formatOf(row, column)) !== others.has(row * columnCount + column) &&
    !free.some((area) => contains(area, row, column));
}
