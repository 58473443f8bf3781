/**
 * The limit is counted in steps. If the whole computer freezes or sleeps, only one step passes, because the work had no
 * time to finish either.
 */
const STEPS = 10;

/** Fails if `work` takes longer than the limit. The work itself goes on, but its result is ignored. */
export async function withinLimit<Value>(
  work: Promise<Value>,
  limitMs: number,
  failure: string,
): Promise<Value> {
  const late = Promise.withResolvers<never>();
  let steps = 0;
  const timer = setInterval(() => {
    if (++steps === STEPS) late.reject(new Error(failure));
  }, limitMs / STEPS).unref();
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearInterval(timer);
  }
}
