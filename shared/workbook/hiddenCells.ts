import { columnLetters } from "./address.ts";
import { type Cell, cellsOf, type Workbook, type Worksheet } from "./readWorkbook.ts";

/** A filter can hide thousands of rows. */
const MOST_NAMED = 12;
const LONGEST_HEADING = 40;

/** The sheets, columns and rows that whoever gets the file can bring to light again, each with its heading. */
export function hiddenCells(workbook: Workbook): string {
  const texts = new Map<string, { first: string; aboveNumbers: string; hasNumbers: boolean }>();
  for (const sheet of workbook.sheets) {
    const placeOf = hiddenPlaces(sheet);
    for (const cell of placeOf ? cellsOf(workbook, sheet) : []) {
      const { value = "", formula } = cell;
      const place = formula || String(value).trim() ? placeOf?.(cell) : undefined;
      if (!place) continue;
      const known = texts.get(place) ?? { first: "", aboveNumbers: "", hasNumbers: false };
      texts.set(place, known);
      if (formula || typeof value !== "string") known.hasNumbers = true;
      else {
        known.first ||= value;
        if (!known.hasNumbers) known.aboveNumbers = value;
      }
    }
  }
  const named = [...texts].map(([place, { first, aboveNumbers, hasNumbers }]) => {
    // A quotation's date may stand in the column of its costs.
    const heading = ((hasNumbers && aboveNumbers) || first).trim().slice(0, LONGEST_HEADING);
    return heading ? `${place} “${heading}”` : place;
  });
  return [...named.slice(0, MOST_NAMED), ...(named.length > MOST_NAMED ? ["…"] : [])].join(", ");
}

function hiddenPlaces({ name, isHidden, columns, rows }: Worksheet) {
  const hiddenColumns = columns.filter((span) => span.isHidden);
  const hiddenRows = new Set(rows.filter(({ hidden }) => hidden).map(({ row }) => row));
  if (!isHidden && hiddenColumns.length + hiddenRows.size === 0) return undefined;
  return ({ row, column }: Cell): string | undefined => {
    if (isHidden) return name;
    const letters = columnLetters(column);
    if (hiddenColumns.some(({ first, last }) => first <= column && column <= last))
      return `${name}!${letters}:${letters}`;
    return hiddenRows.has(row) ? `${name}!${row + 1}:${row + 1}` : undefined;
  };
}
