import type { ICellData, IStyleData } from "@univerjs/core";
import { isSame, pairsOf, styleOf } from "./findEdits.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";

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
      if (textOf(styleOf(before, old), isWritten) !== textOf(styleOf(after, now), isWritten)) return true;
    }
    return false;
  });
}

/** A typed address becomes a link by itself, and one that is typed over stays in the file. */
function isOtherLink(old: ICellData | undefined, now: ICellData | undefined): boolean {
  const [before, after] = [linkOf(old), linkOf(now)];
  if (before === after || now?.f) return false;
  return after === undefined ? isSame(old, now) : !after.includes(now?.p?.body?.dataStream.trim() ?? "");
}

function linkOf(cell: ICellData | undefined): string | undefined {
  return cell?.p?.body?.customRanges?.find(({ properties }) => properties?.url)?.properties?.url;
}

function textOf({ n, ...style }: IStyleData = {}, withoutFormat: boolean): string {
  const entries = Object.entries(withoutFormat ? style : { ...style, n }).filter(([, value]) => value);
  return JSON.stringify(entries.sort(([a], [b]) => (a < b ? -1 : 1)));
}

function settingsOf({ sheets, resources }: Snapshot): string {
  const settings = Object.values(sheets).map(
    ({ rowData = {}, columnData = {}, mergeData, freeze, hidden, tabColor }) => {
      // The editor finds some heights by itself.
      const rows = Object.entries(rowData).flatMap(([row, { h, hd }]) => (h || hd ? [[row, h, hd]] : []));
      const columns = Object.entries(columnData).flatMap(([column, { w, hd }]) =>
        w || hd ? [[column, w, hd]] : [],
      );
      return [rows, columns, mergeData, freeze, hidden, tabColor];
    },
  );
  // Some appear as soon as a sheet is edited, and hold nothing.
  const rules = resources?.map(({ data }) =>
    data.replace(/"[^"]*":(\[\]|\{\}),?/g, "").replace(/^\{\}$/, ""),
  );
  return JSON.stringify([settings, rules]);
}
