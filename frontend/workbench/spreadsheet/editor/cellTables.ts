import type { Cells, Snapshot } from "./toEditorSnapshot.ts";

/** The cells of each sheet. They are most of a workbook, so they go from one thread to another separately. */
export function cellTablesOf({ sheets }: Snapshot): Cells[] {
  return Object.values(sheets).map(({ cellData = {} }) => cellData as Cells);
}

export function withoutCells(snapshot: Snapshot): Snapshot {
  const sheets = Object.entries(snapshot.sheets).map(([id, sheet]) => [id, { ...sheet, cellData: {} }]);
  return { ...snapshot, sheets: Object.fromEntries(sheets) };
}

export function putCells({ sheets }: Snapshot, tables: Cells[]): void {
  for (const [at, sheet] of Object.values(sheets).entries()) sheet.cellData = tables[at];
}
