/**
 * Passes the newest value on at most once in each interval: at once after a quiet time, else when the
 * interval ends.
 */
export class CoalescedUpdateScheduler<Value = void> {
  readonly #intervalMs: number;
  readonly #consumer: (value: Value) => void;
  readonly #now: () => number;
  #pending: { value: Value } | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #lastRun: number;
  #disposed = false;

  constructor(intervalMs: number, consumer: (value: Value) => void, now = () => performance.now()) {
    this.#intervalMs = intervalMs;
    this.#consumer = consumer;
    this.#now = now;
    this.#lastRun = now() - intervalMs;
  }

  schedule(value: Value): void {
    if (this.#disposed) return;
    this.#pending = { value };
    if (this.#timer !== undefined) return;
    const delay = this.#intervalMs - (this.#now() - this.#lastRun);
    if (delay <= 0) this.#run();
    else this.#timer = setTimeout(() => this.#run(), delay);
  }

  /** Passes the value on at once, without waiting for the end of the interval. */
  flush(value: Value): void {
    if (this.#disposed) return;
    this.#pending = { value };
    this.#run();
  }

  dispose(): void {
    this.#disposed = true;
    this.#pending = undefined;
    clearTimeout(this.#timer);
  }

  #run(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const pending = this.#pending;
    if (!pending) return;
    this.#pending = undefined;
    this.#lastRun = this.#now();
    this.#consumer(pending.value);
  }
}
