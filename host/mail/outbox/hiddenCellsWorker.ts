import { readFile } from "node:fs/promises";
import { answerAside } from "../../../runtime/aside/runAside.ts";
import { columnLetters } from "../../../shared/workbook/address.ts";
import { type Cell, cellsOf, readWorkbook, type Worksheet } from "../../../shared/workbook/readWorkbook.ts";

/** A filter can hide thousands of rows. */
const MOST_NAMED = 12;
const LONGEST_HEADING = 40;

answerAside(async (file: string) => {
  const workbook = await readWorkbook(await readFile(file));
  /** By sheet, column or row: its first text. */
  const headings = new Map<string, string>();
  for (const sheet of workbook.sheets) {
    const placeOf = hiddenPlaces(sheet);
    for (const cell of cellsOf(workbook, sheet)) {
      const { value = "", formula } = cell;
      const place = formula || String(value).trim() ? placeOf(cell) : undefined;
      if (!place || headings.get(place)) continue;
      headings.set(place, typeof value === "string" ? value.trim().slice(0, LONGEST_HEADING) : "");
    }
  }
  const named = [...headings].map(([place, heading]) => (heading ? `${place} “${heading}”` : place));
  return [...named.slice(0, MOST_NAMED), ...(named.length > MOST_NAMED ? ["…"] : [])].join(", ");
});

function hiddenPlaces({ name, isHidden, columns, rows }: Worksheet) {
  const hiddenColumns = columns.filter((span) => span.isHidden);
  const hiddenRows = new Set(rows.filter(({ hidden }) => hidden).map(({ row }) => row));
  return ({ row, column }: Cell): string | undefined => {
    if (isHidden) return name;
    const letters = columnLetters(column);
    if (hiddenColumns.some(({ first, last }) => first <= column && column <= last))
      return `${name}!${letters}:${letters}`;
    return hiddenRows.has(row) ? `${name}!${row + 1}:${row + 1}` : undefined;
  };
}
