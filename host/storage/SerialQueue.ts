/** Runs tasks one after another; a failed one reaches its caller alone and does not stop the next. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#tail.then(task);
    this.#tail = result.catch(() => {});
    return result;
  }

  /** Resolves when everything asked for so far has settled. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}
