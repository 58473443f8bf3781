const LONGEST_PAUSE_MS = 30_000;

/**
 * Work that must get done in the end: it runs a while after it was first asked for, one run at a time, and
 * again after growing pauses for as long as it fails.
 */
export class RetryingTask {
  readonly #work: () => Promise<unknown>;
  readonly #delayMs: number;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #running: Promise<void> | undefined;
  #isDue = false;
  #failures = 0;

  constructor(work: () => Promise<unknown>, delayMs: number) {
    this.#work = work;
    this.#delayMs = delayMs;
  }

  /** Makes the work due. Calling this again does not postpone it. */
  schedule(): void {
    this.#isDue = true;
    if (this.#running || this.#timer !== undefined) return;
    const delay = this.#failures > 0 ? Math.min(500 * 2 ** this.#failures, LONGEST_PAUSE_MS) : this.#delayMs;
    this.#timer = setTimeout(() => this.#run().catch(() => {}), delay);
  }

  /** Does the work now if it is due. Fails when the work fails; it is then tried again in the background. */
  async flush(): Promise<void> {
    while (this.#running || this.#isDue) {
      if (this.#running) await this.#running.catch(() => {});
      else await this.#run();
    }
  }

  /** Cancels work that is due. Resolves when none is under way. */
  async cancel(): Promise<void> {
    this.#forget();
    await this.#running?.catch(() => {});
    // If the running work has failed meanwhile, it is due again, so cancel it once more.
    this.#forget();
  }

  #forget(): void {
    this.#isDue = false;
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #run(): Promise<void> {
    this.#forget();
    this.#running = this.#attempt();
    return this.#running;
  }

  async #attempt(): Promise<void> {
    try {
      await this.#work();
      this.#failures = 0;
    } catch (error) {
      this.#failures++;
      this.#isDue = true;
      throw error;
    } finally {
      this.#running = undefined;
      if (this.#isDue) this.schedule();
    }
  }
}
