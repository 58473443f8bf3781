import { log } from "./log.ts";

type Step = () => unknown;

/** Decides how the program ends: once, in order, with everything saved. */
export class AppLifecycle {
  #quitting = false;
  readonly #steps: Step[] = [];
  readonly #exit: (code: number) => void;

  constructor(exit: (code: number) => void = process.exit) {
    this.#exit = exit;
  }

  /** Steps run one after another, the one added last first. */
  beforeExit(step: Step): void {
    this.#steps.push(step);
  }

  isAppQuitting(): boolean {
    return this.#quitting;
  }

  async requestAppQuit(): Promise<void> {
    if (this.#quitting) return;
    this.#quitting = true;
    for (const step of this.#steps.reverse()) {
      try {
        await step();
      } catch (error) {
        log("TavoAgent", "A step of quitting failed:", error);
      }
    }
    this.#exit(0);
  }
}
