/** Runs tasks one after another. If one fails, only its caller gets the error, and the next one runs all the same. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#tail.then(task);
    this.#tail = result.catch(() => {});
    return result;
  }

  /** Resolves when all tasks that were given before this call are done. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}
