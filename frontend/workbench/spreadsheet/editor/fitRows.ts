import type { IStyleData } from "@univerjs/core";
import { WRAP } from "./ExcelStyleAdapter.ts";
import { styleOf } from "./findEdits.ts";
import { type Snapshot, WORKBOOK_ID } from "./toEditorSnapshot.ts";
import type { Editor } from "./univer.ts";

/** The largest font, in points, for which an ordinary row has room. */
const ORDINARY_SIZE = 14;

const needsRoom = ({ tb, fs = 0 }: IStyleData = {}) => tb === WRAP || fs > ORDINARY_SIZE;

/**
 * Many programs leave it to the next one how high a row is. The editor finds that out a few rows at a time, for those that
 * it is told.
 */
export function fitRows(api: Editor["api"], snapshot: Snapshot): void {
  for (const [subUnitId, { cellData = {}, rowData = {}, columnCount = 1 }] of Object.entries(
    snapshot.sheets,
  )) {
    const ranges = Object.keys(cellData).flatMap((key) => {
      const row = Number(key);
      const cells = Object.values(cellData[row] ?? {});
      if (rowData[row]?.h || !cells.some((cell) => needsRoom(styleOf(snapshot, cell)))) return [];
      return [{ startRow: row, endRow: row, startColumn: 0, endColumn: columnCount - 1 }];
    });
    const params = { unitId: WORKBOOK_ID, subUnitId, ranges, id: `fit-${subUnitId}` };
    if (ranges.length > 0) void api.executeCommand("sheet.operation.mark-dirty-row-auto-height", params);
  }
}
