import type { IRange } from "@univerjs/core";
import type { Editor } from "./univer.ts";

/**
 * The editor's mutations that write cells without moving any. Those that move cells are refused, and all others leave
 * cells as they are.
 */
const WRITES_CELLS = /^sheet\.mutation\.(set-range-values|(set|remove)\.numfmt)$/;

/** The parameters of the mutations in `WRITES_CELLS`. They name the cells one by one, or as ranges. */
interface WrittenCells {
  subUnitId: string;
  cellValue?: object;
  ranges?: IRange[];
  values?: Record<string, { ranges?: IRange[] }>;
}

/**
 * Notes which rows have been written to, so that only these are copied. To copy a long list as a whole takes too long
 * while the user is typing.
 */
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
