import { log } from "../log.ts";

type Step = () => unknown;

/** Decides how the program ends: once, in order, with everything saved. */
export class AppLifecycle {
  #quitting = false;
  readonly #steps: readonly Step[];

  /** The steps run one after another. The program may have to end while it still starts. */
  constructor(steps: readonly Step[]) {
    this.#steps = steps;
  }

  async requestAppQuit(exitCode = 0): Promise<void> {
    if (this.#quitting) return;
    this.#quitting = true;
    for (const step of this.#steps) {
      try {
        await step();
      } catch (error) {
        log("TavoAgent", "A step of quitting failed:", error);
      }
    }
    process.exit(exitCode);
  }
}
