import type { Cell } from "./readWorkbook.ts";
import { contains, referencesOf } from "./references.ts";

type PlacedCell = Cell & { sheet: string };

/** The lines directly below a list or its total that no formula of their column counts: scripts add them there. */
export function uncountedCells<Placed extends PlacedCell>(cells: Iterable<Placed>): Placed[] {
  const columns = Map.groupBy(cells, ({ sheet, column }) => `${sheet}!${column}`);
  return [...columns.values()].flatMap((column) => {
    const byRow = new Map(column.map((cell) => [cell.row, cell]));
    const read = column.flatMap(({ formula = "" }) => [...referencesOf(formula)]);
    const isRead = ({ row, column }: Placed) => read.some((area) => contains(area, row, column));
    return column.flatMap((total) => {
      const list = listAbove(total);
      const found: Placed[] = [];
      for (const start of list ? [list.bottom + 1, total.row + 1] : [])
        for (let row = start; row !== total.row; row++) {
          const cell = byRow.get(row);
          // A formula below the total is a discount or the like.
          const isItem = cell?.formula === undefined ? typeof cell?.value === "number" : row < total.row;
          if (!cell || !isItem) break;
          if (!isRead(cell)) found.push(cell);
        }
      return found;
    });
  });
}

/** What a total counts of its column. */
const listAbove = ({ formula = "", row, column }: PlacedCell) =>
  [...referencesOf(formula)].find(
    ({ sheet, top, bottom, left, right }) =>
      !sheet && left === column && right === column && top < bottom && bottom < row,
  );
