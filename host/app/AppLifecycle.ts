import { log } from "./log.ts";

type Step = () => unknown;

/** Decides how the program ends: once, in order, with everything saved. */
export class AppLifecycle {
  #quitting = false;
  readonly #steps: Step[] = [];

  /** Steps run one after another, the one added last first. */
  beforeExit(step: Step): void {
    this.#steps.push(step);
  }

  async requestAppQuit(exitCode = 0): Promise<void> {
    if (this.#quitting) return;
    this.#quitting = true;
    for (const step of this.#steps.reverse()) {
      try {
        await step();
      } catch (error) {
        log("TavoAgent", "A step of quitting failed:", error);
      }
    }
    process.exit(exitCode);
  }
}
