import type { ISetRangeValuesMutationParams } from "@univerjs/preset-sheets-core";
import type { Cells } from "./toEditorSnapshot.ts";
import type { Editor } from "./univer.ts";

/** Nobody waits longer for a save. */
const LONGEST_WAIT_MS = 15_000;
/** The editor waits 100 ms for further changes before it computes any. */
const QUIET_MS = 150;

/** Whether a new cell brings more than a style. */
export const isContent = (cell: Cells[number][number] | null) =>
  cell === null || ["v", "f", "p", "si"].some((field) => field in cell);

/**
 * Knows whether the results that the workbook shows belong to its values. The editor itself takes half a second without
 * a calculation for the end of it, and a busy computer or a large workbook needs longer to begin.
 */
export class CalculationWatch {
  #isAwaited = false;
  /** A second one can be asked for while the first is still under way. */
  #running = 0;
  readonly dispose: () => void;

  constructor(api: Editor["api"]) {
    const listener = api.onCommandExecuted(({ id, params }, options) => {
      if (id === "sheet.mutation.set-range-values" && !options?.fromFormula) {
        const { cellValue = {} } = params as ISetRangeValuesMutationParams;
        const rows = Object.values(cellValue as Cells);
        this.#isAwaited ||= rows.some((row) => Object.values(row).some(isContent));
      } else if (id === "formula.mutation.set-formula-calculation-start") {
        this.#isAwaited = false;
        this.#running++;
      } else if (id === "formula.mutation.set-formula-calculation-notification") {
        // Notifications without this member only report progress.
        if ((params as { functionsExecutedState?: number }).functionsExecutedState !== undefined)
          this.#running = Math.max(0, this.#running - 1);
      }
    });
    this.dispose = () => listener.dispose();
  }

  /** Waits for the results, but not for ever. Tells whether they are there. */
  async end(longestWaitMs = LONGEST_WAIT_MS): Promise<boolean> {
    const start = performance.now();
    let quietSince = start;
    while (performance.now() - quietSince < QUIET_MS) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      if (!this.#isAwaited && this.#running === 0) continue;
      quietSince = performance.now();
      if (quietSince - start > longestWaitMs) return false;
    }
    return true;
  }
}
