import { SerialQueue } from "./SerialQueue.ts";

/** A `SerialQueue` for each key. It is dropped when all its tasks are done. */
export class KeyedQueues {
  readonly #queues = new Map<string, { queue: SerialQueue; tasks: number }>();

  async run<Result>(key: string, task: () => Result | Promise<Result>): Promise<Result> {
    const entry = this.#queues.get(key) ?? { queue: new SerialQueue(), tasks: 0 };
    this.#queues.set(key, entry);
    entry.tasks++;
    try {
      return await entry.queue.run(task);
    } finally {
      entry.tasks--;
      if (entry.tasks === 0) this.#queues.delete(key);
    }
  }

  isBusy(key: string): boolean {
    return this.#queues.has(key);
  }

  /** Resolves when all tasks that were given before this call are done. */
  async idle(): Promise<void> {
    await Promise.all([...this.#queues.values()].map(({ queue }) => queue.idle()));
  }
}
