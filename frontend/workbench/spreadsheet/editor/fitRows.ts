import type { IRange, IStyleData } from "@univerjs/core";
import { WRAP } from "./ExcelStyleAdapter.ts";
import { styleOf } from "./findEdits.ts";
import { type Snapshot, WORKBOOK_ID } from "./toEditorSnapshot.ts";
import type { Editor } from "./univer.ts";

/** The largest font, in points, for which an ordinary row has room. */
const ORDINARY_SIZE = 14;
/**
 * How many rows the editor measures at most. It does so in small portions, but after ten seconds takes all the rest at
 * once, which would freeze the page.
 */
const MOST_ROWS = 20_000;

const needsRoom = ({ tb, fs = 0 }: IStyleData = {}) => tb === WRAP || fs > ORDINARY_SIZE;

/**
 * Has the editor find the heights of rows for which the file gives none: many programs leave that to whichever opens
 * the file next. The editor measures only the rows that it is told, and only on a sheet that has been shown. Gives the
 * function that ends this.
 */
export function fitRows(api: Editor["api"], snapshot: Snapshot): () => void {
  const fitted = new Set<string>();
  const fitSheet = (subUnitId = "") => {
    if (fitted.has(subUnitId)) return;
    fitted.add(subUnitId);
    const ranges = rowsToFit(snapshot, subUnitId);
    const params = { unitId: WORKBOOK_ID, subUnitId, ranges, id: `fit-${subUnitId}` };
    if (ranges.length > 0) void api.executeCommand("sheet.operation.mark-dirty-row-auto-height", params);
  };
  fitSheet(api.getActiveWorkbook()?.getActiveSheet().getSheetId());
  const listener = api.addEvent(api.Event.ActiveSheetChanged, ({ activeSheet }) =>
    fitSheet(activeSheet.getSheetId()),
  );
  return () => listener.dispose();
}

function rowsToFit(snapshot: Snapshot, sheetId: string): IRange[] {
  const { cellData = {}, rowData = {}, columnCount = 1 } = snapshot.sheets[sheetId] ?? {};
  const rows = Object.keys(cellData).map(Number);
  const tall = rows.filter(
    (row) =>
      !rowData[row]?.h &&
      Object.values(cellData[row] ?? {}).some((cell) => needsRoom(styleOf(snapshot, cell))),
  );
  const ranges: IRange[] = [];
  for (const row of tall.slice(0, MOST_ROWS)) {
    const last = ranges.at(-1);
    if (last?.endRow === row - 1) last.endRow = row;
    else ranges.push({ startRow: row, endRow: row, startColumn: 0, endColumn: columnCount - 1 });
  }
  return ranges;
}
