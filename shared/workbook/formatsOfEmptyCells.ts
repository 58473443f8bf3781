import type { Worksheet } from "./readWorkbook.ts";

/**
 * The formats of cells that the file does not contain. Such a cell has the format of its row or, if that has none, of
 * its column.
 */
export function formatsOfEmptyCells({ rows, columns }: Worksheet, columnCount: number) {
  const ofRows = new Map<number, number>();
  for (const { row, format } of rows) if (format !== undefined) ofRows.set(row, format);
  const ofColumns = Array<number>(columnCount).fill(0);
  for (const { first, last, format = 0 } of columns) ofColumns.fill(format, first, last + 1);
  return { ofRows, ofColumns };
}
