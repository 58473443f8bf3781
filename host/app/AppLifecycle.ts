import { setTimeout as delay } from "node:timers/promises";
import { log } from "../log.ts";

type Step = () => unknown;

/**
 * How long quitting waits for each of its steps. A step that hangs would keep the port, and the program could not be
 * started again.
 */
const STEP_LIMIT_MS = 30_000;
const TOO_LATE = Symbol("too late");

/** Ends the program: only once, step by step, with everything saved. */
export class AppLifecycle {
  #quitting = false;
  readonly #steps: readonly Step[];

  /**
   * The steps that end the program, one after another. Each must also work before the program has started completely,
   * since it may have to quit then.
   */
  constructor(steps: readonly Step[]) {
    this.#steps = steps;
  }

  get isQuitting(): boolean {
    return this.#quitting;
  }

  async requestAppQuit(exitCode = 0): Promise<void> {
    if (this.#quitting) return;
    this.#quitting = true;
    for (const step of this.#steps) {
      try {
        const result = await Promise.race([step(), delay(STEP_LIMIT_MS, TOO_LATE, { ref: false })]);
        if (result === TOO_LATE) log("TavoAgent", "A step of quitting has not ended in time.");
      } catch (error) {
        log("TavoAgent", "A step of quitting failed:", error);
      }
    }
    process.exit(exitCode);
  }
}
