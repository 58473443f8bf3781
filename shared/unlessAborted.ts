/** As much of an `AbortSignal` as is needed here; shared code knows neither a page's types nor Node's. */
interface Stop {
  readonly reason: unknown;
  throwIfAborted(): void;
  addEventListener(type: "abort", listener: () => void): void;
  removeEventListener(type: "abort", listener: () => void): void;
}

/** Fails as soon as the signal fires, however long the work still takes. */
export async function unlessAborted<Result>(signal: Stop, work: Promise<Result>): Promise<Result> {
  // Nobody waits for the work any more once the signal has fired. Without a handler, its failure would then count as an
  // unhandled rejection.
  work.catch(() => {});
  signal.throwIfAborted();
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  signal.addEventListener("abort", abort);
  try {
    return await Promise.race([work, aborted.promise]);
  } finally {
    signal.removeEventListener("abort", abort);
  }
}
