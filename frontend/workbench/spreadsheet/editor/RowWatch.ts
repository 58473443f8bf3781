import type { IRange } from "@univerjs/core";
import type { Editor } from "./univer.ts";

/** Other mutations that write cells also move them, and are refused. The rest leave cells as they are. */
const WRITES_CELLS = /^sheet\.mutation\.(set-range-values|(set|remove)\.numfmt)$/;

/** How they name the cells: one by one, or as ranges. */
interface WrittenCells {
  subUnitId: string;
  cellValue?: object;
  ranges?: IRange[];
  values?: Record<string, { ranges?: IRange[] }>;
}

/** Knows the rows that have been written to: a long list as a whole takes too long to copy while the user types. */
export class RowWatch {
  readonly #rows = new Map<string, Set<number>>();
  readonly dispose: () => void;

  constructor(api: Editor["api"]) {
    const listener = api.onCommandExecuted(({ id, params }) => {
      if (!WRITES_CELLS.test(id)) return;
      const { subUnitId, cellValue = {}, ranges = [], values = {} } = params as WrittenCells;
      for (const row of Object.keys(cellValue)) this.note(subUnitId, Number(row));
      const areas = [...ranges, ...Object.values(values).flatMap((each) => each.ranges ?? [])];
      for (const { startRow, endRow } of areas)
        for (let row = startRow; row <= endRow; row++) this.note(subUnitId, row);
    });
    this.dispose = () => listener.dispose();
  }

  note(sheetId: string, row: number): void {
    const rows = this.#rows.get(sheetId);
    if (rows) rows.add(row);
    else this.#rows.set(sheetId, new Set([row]));
  }

  /** The rows that have changed since the last call. */
  take(sheetId: string): Iterable<number> {
    const rows = this.#rows.get(sheetId) ?? [];
    this.#rows.delete(sheetId);
    return rows;
  }
}
