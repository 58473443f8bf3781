/**
 * Runs `work` with a signal that aborts with the caller's signal, or when the time is up. In the second case the error
 * is "{what}（{ms}ms）".
 */
export async function withTimeLimit<Result>(
  what: string,
  limitMs: number,
  callerSignal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const timeUp = new AbortController();
  const timer = setTimeout(() => timeUp.abort(new Error(`${what}（${limitMs}ms）`)), limitMs);
  const signal = AbortSignal.any([callerSignal, timeUp.signal]);
  try {
    return await work(signal);
  } catch (error) {
    // Streams report an abort with an error of their own. Throw the real reason instead.
    throw signal.aborted ? signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
}
