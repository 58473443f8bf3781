import type { Worksheet } from "../xlsx/readWorkbook.ts";
import { type Area, isOneCell, parseArea } from "../xlsx/references.ts";

export type LockedReason = "arrayFormula" | "table";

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
