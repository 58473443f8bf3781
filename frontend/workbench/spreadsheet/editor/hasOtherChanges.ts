import type { ICellData } from "@univerjs/core";
import { isSame, pairsOf, styleOf } from "./findEdits.ts";
import { linkOf } from "./linkedText.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";

/** The id of the file's first format, which applies to all cells without one of their own. */
const COMMON_STYLE = "0";

/**
 * Whether the user has changed anything that is not written into the file: looks, sizes, merged cells, rules, notes.
 * The number format of a cell with a new content is written.
 */
export function hasOtherChanges(before: Snapshot, after: Snapshot): boolean {
  if (settingsOf(before) !== settingsOf(after)) return true;
  return Object.entries(after.sheets).some(([id, { cellData = {} }]) => {
    for (const [, , old, now] of pairsOf(before.sheets[id]?.cellData ?? {}, cellData)) {
      const isWritten = !isSame(old, now);
      if (isOtherLink(old, now)) return true;
      if (old?.s === now?.s) continue;
      if (looksOf(before, old, isWritten) !== looksOf(after, now, isWritten)) return true;
    }
    return false;
  });
}

/**
 * Whether the user has changed a link in a way that a save does not write. Two cases are no such change: an address
 * that he types becomes a link by itself, and a link whose text he has replaced stays in the file.
 */
function isOtherLink(old: ICellData | undefined, now: ICellData | undefined): boolean {
  const [before, after] = [linkOf(old), linkOf(now)];
  if (before === after || now?.f) return false;
  return after === undefined ? isSame(old, now) : !after.includes(now?.p?.body?.dataStream.trim() ?? "");
}

/**
 * How a cell looks, as a text that can be compared. Typing and pasting write much into a cell's style that has no
 * effect: switches that are off, the colour of an underline, the font of the whole workbook. All this is left out.
 */
function looksOf(snapshot: Snapshot, cell: ICellData | undefined, withoutFormat: boolean): string {
  const style = { ...snapshot.styles[COMMON_STYLE], ...styleOf(snapshot, cell) };
  const { ff, fs, bl, it, ul, st, cl, bg, bd, ht, vt, tb, tr, va, n } = style;
  const switches = [bl, it, ul?.s, st?.s, ht, vt, tb, tr?.a, va].map((value) => value || 0);
  const colors = [cl?.rgb ?? "#000000", bg?.rgb].map((color) => color?.toLowerCase());
  const borders = Object.entries(bd ?? {}).filter(([, line]) => line);
  return JSON.stringify([ff, fs, switches, colors, borders, withoutFormat ? undefined : n?.pattern]);
}

function settingsOf({ sheets, resources }: Snapshot): string {
  const settings = Object.values(sheets).map(
    ({ rowData = {}, columnData = {}, mergeData, freeze, hidden, tabColor }) => {
      // Only a height that was set counts (`h`). The editor finds the others by itself.
      const rows = Object.entries(rowData).flatMap(([row, { h, hd }]) => (h || hd ? [[row, h, hd]] : []));
      const columns = Object.entries(columnData).flatMap(([column, { w, hd }]) =>
        w || hd ? [[column, w, hd]] : [],
      );
      return [rows, columns, mergeData, freeze, hidden, tabColor];
    },
  );
  // As soon as a sheet is edited, the editor adds empty lists to its settings, and the range of a filter grows with the
  // rows. Neither is a change that the user has made.
  const rules = resources?.map(({ data }) =>
    data.replace(/"ref":\{[^}]*\},?|"[^"]*":(\[\]|\{\}),?/g, "").replace(/^\{\}$/, ""),
  );
  return JSON.stringify([settings, rules]);
}
