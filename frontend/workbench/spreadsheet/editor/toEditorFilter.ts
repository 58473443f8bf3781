import type { IAutoFilter, IFilterColumn } from "@univerjs/preset-sheets-filter";
import type { FilteredColumn } from "../../../../shared/workbook/readFilters.ts";
import type { Worksheet } from "../../../../shared/workbook/readWorkbook.ts";

/**
 * Converts the filters of a sheet for the editor, which knows only one for each sheet. It must know which rows are
 * hidden by the filter and not by hand: only those are skipped in totals of visible rows, and when the user changes the
 * rows around them.
 */
export function toEditorFilter(
  { filters, rows }: Worksheet,
  rowCount: number,
  columnCount: number,
): IAutoFilter | undefined {
  const active = filters.filter(({ columns }) => columns.length > 0);
  const [filter] = active.length > 0 ? active : filters;
  if (!filter || filter.top >= rowCount || filter.left >= columnCount) return undefined;
  const hidden = rows.filter(
    ({ row, hidden }) => hidden && active.some(({ top, bottom }) => row > top && row <= bottom),
  );
  const endColumn = Math.min(filter.right, columnCount - 1);
  return {
    ref: {
      startRow: filter.top,
      startColumn: filter.left,
      endRow: Math.min(filter.bottom, rowCount - 1),
      endColumn,
    },
    filterColumns: filter.columns.filter(({ column }) => column <= endColumn).map(toEditorColumn),
    cachedFilteredOut: hidden.map(({ row }) => row),
  };
}

function toEditorColumn({
  column,
  texts,
  keepsBlanks,
  conditions,
  needsBoth,
}: FilteredColumn): IFilterColumn {
  if (texts)
    return { colId: column, filters: { filters: texts, ...(keepsBlanks && { blank: true as const }) } };
  if (!conditions?.length) return { colId: column };
  const customFilters = conditions.map(({ operator, value }) => {
    const isNumber = value.trim() !== "" && !Number.isNaN(Number(value));
    // To the editor, a text without an operator means "equal to this text".
    return { val: isNumber ? Number(value) : value, ...((isNumber || operator !== "equal") && { operator }) };
  });
  return { colId: column, customFilters: { customFilters, ...(needsBoth && { and: 1 }) } } as IFilterColumn;
}
