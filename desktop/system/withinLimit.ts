/** A standstill of the whole machine takes one of them: whoever stood still as well has had no time to answer. */
const STEPS = 10;

/** For what may never answer. The work goes on after the limit; its outcome is dropped. */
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
