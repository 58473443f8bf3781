import type { ISetRangeValuesMutationParams } from "@univerjs/preset-sheets-core";
import type { Cells } from "./toEditorSnapshot.ts";
import type { Editor } from "./univer.ts";

/** How long a save waits for the results of formulas at most. */
const LONGEST_WAIT_MS = 15_000;
/** Longer than the 100 ms that the editor waits for further changes before it computes any. */
const QUIET_MS = 150;

/** Whether a change of a cell concerns its content, not only its style. */
export const isContent = (cell: Cells[number][number] | null) =>
  cell === null || ["v", "f", "p", "si"].some((field) => field in cell);

/**
 * Knows whether all formulas have been computed since the last change. The editor itself says so after half a second
 * without a calculation, but a busy computer or a large workbook needs longer to begin one.
 */
export class CalculationWatch {
  #isAwaited = false;
  /** The number of calculations under way. A second one can begin before the first has ended. */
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

  /** Waits until all formulas are computed, but no longer than `longestWaitMs`. False if they are not by then. */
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
