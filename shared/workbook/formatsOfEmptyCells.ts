import type { Worksheet } from "./readWorkbook.ts";

/** Where the file has no cell, the format is that of the row, or if it has none, that of the column. */
export function formatsOfEmptyCells({ rows, columns }: Worksheet, columnCount: number) {
  const ofRows = new Map<number, number>();
  for (const { row, format } of rows) if (format !== undefined) ofRows.set(row, format);
  const ofColumns = Array<number>(columnCount).fill(0);
  for (const { first, last, format = 0 } of columns) ofColumns.fill(format, first, last + 1);
  return { ofRows, ofColumns };
}
