import type { ICellData, IRange } from "@univerjs/core";
import { type Area, cellsIn } from "../../../../shared/workbook/references.ts";
import { type Cells, WORKBOOK_ID } from "./toEditorSnapshot.ts";
import type { Editor } from "./univer.ts";

/**
 * Whether a cell has a formula. After filling or pasting, a cell has only `si`, which names the cell whose formula it
 * repeats.
 */
export const hasFormula = (cell: ICellData | undefined) => Boolean(cell?.f || cell?.si);

type ByCell<Value> = Record<string, Record<string, Record<number, Record<number, Value>>>>;

/**
 * Notes which formulas the editor has computed as array formulas, and which cells each of them fills. This has to be
 * written into the file: other programs compute a formula in this way only if the file says so.
 */
export class ArrayWatch {
  readonly #formulas = new Map<string, { sheetId: string; row: number; column: number }>();
  #ranges: ByCell<IRange> = {};
  readonly dispose: () => void;

  constructor(api: Editor["api"]) {
    const listener = api.onCommandExecuted(({ id, params }) => {
      if (id !== "formula.mutation.set-array-formula-data") return;
      const { arrayFormulaRange, arrayFormulaEmbedded } = params as {
        arrayFormulaRange: ByCell<IRange>;
        arrayFormulaEmbedded?: ByCell<true>;
      };
      this.#ranges = arrayFormulaRange;
      for (const [sheetId, rows] of Object.entries(arrayFormulaEmbedded?.[WORKBOOK_ID] ?? {}))
        for (const [row, columns] of Object.entries(rows))
          for (const column of Object.keys(columns))
            this.#formulas.set(`${sheetId}:${row}:${column}`, {
              sheetId,
              row: Number(row),
              column: Number(column),
            });
    });
    this.dispose = () => listener.dispose();
  }

  /**
   * The areas that array formulas fill on a sheet; `cells` is the sheet's content. A formula fills nothing if another
   * cell with content is in its way.
   */
  areasOn(sheetId: string, cells: Cells): Area[] {
    const areas = [...this.#formulas.values()].flatMap(({ sheetId: id, row, column }) => {
      if (id !== sheetId || !hasFormula(cells[row]?.[column])) return [];
      const { endRow = row, endColumn = column } = this.#ranges[WORKBOOK_ID]?.[id]?.[row]?.[column] ?? {};
      return [{ top: row, left: column, bottom: endRow, right: endColumn }];
    });
    return areas.filter((area) =>
      [...cellsIn(area)].every(({ row, column }) => {
        const isOwn = row === area.top && column === area.left;
        const cell = isOwn ? undefined : cells[row]?.[column];
        return (cell?.v ?? null) === null && !hasFormula(cell) && !cell?.p;
      }),
    );
  }
}
