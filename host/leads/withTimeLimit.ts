/** The work's signal fires with the caller's reason, or with "{what}（{ms}ms）" when the time is up. */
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
    // Streams report an abort in words of their own.
    throw signal.aborted ? signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
}
