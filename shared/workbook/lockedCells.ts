import { formatsOfEmptyCells } from "./formatsOfEmptyCells.ts";
import type { Workbook, Worksheet } from "./readWorkbook.ts";
import { type Area, contains, isOneCell, parseArea, placeOf } from "./references.ts";
import { childOf, childrenOf, isOn } from "./xml.ts";

export type LockedReason = "arrayFormula" | "table" | "protected";

export interface LockedArea extends Area {
  reason: LockedReason;
}

/**
 * The cells that can't be edited one by one. An array formula is a single formula for its whole range. The texts of a
 * table's header and totals are stored a second time in the part that describes the table.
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
 * Which cells of a protected sheet are locked. This is plain data, since a worker reads the file and sends the result
 * to the page.
 */
export interface Protection {
  rows: Map<number, boolean>;
  columns: boolean[];
  /** The places (`placeOf`) of cells that are locked while their row or column is not, or the other way round. */
  others: Set<number>;
  /** The ranges that everybody may edit although the sheet is protected. */
  free: Area[];
}

/**
 * Reads which cells of a protected sheet are locked: all whose format does not say otherwise. `undefined` if the sheet
 * isn't protected.
 */
export function readProtection(
  { formats }: Workbook,
  sheet: Worksheet,
  columnCount: number,
): Protection | undefined {
  if (!isOn(childOf(sheet.root, "sheetProtection")?.attributes.sheet)) return undefined;
  const isLocked = (format = 0) => formats[format]?.locked ?? true;
  const { ofRows, ofColumns } = formatsOfEmptyCells(sheet, columnCount);
  const protection: Protection = {
    rows: new Map([...ofRows].map(([row, format]) => [row, isLocked(format)])),
    columns: Array.from({ length: columnCount }, (_, column) => isLocked(ofColumns[column])),
    others: new Set(),
    free: childrenOf(childOf(sheet.root, "protectedRanges"), "protectedRange")
      .filter(({ attributes: { password, hashValue } }) => !password && !hashValue)
      .flatMap(({ attributes: { sqref = "" } }) => sqref.split(" ").flatMap((ref) => parseArea(ref) ?? [])),
  };
  for (const { row, cells } of sheet.rows)
    for (const { column, format } of cells)
      if (isLocked(format) !== isLockedByDefault(protection, row, column))
        protection.others.add(placeOf(row, column));
  return protection;
}

export function isProtected(protection: Protection, row: number, column: number): boolean {
  const { others, free } = protection;
  return (
    isLockedByDefault(protection, row, column) !== others.has(placeOf(row, column)) &&
    !free.some((area) => contains(area, row, column))
  );
}

const isLockedByDefault = ({ rows, columns }: Protection, row: number, column: number) =>
  rows.get(row) ?? columns[column] ?? true;
