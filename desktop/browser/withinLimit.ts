/** For commands that a browser may never answer. The work goes on after the limit; its outcome is dropped. */
export async function withinLimit<Value>(
  work: Promise<Value>,
  limitMs: number,
  failure: string,
): Promise<Value> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(failure)), limitMs).unref();
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
