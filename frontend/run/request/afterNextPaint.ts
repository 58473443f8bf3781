/** The browser never paints a hidden window, so the wait ends after this time in any case. */
const LONGEST_WAIT_MS = 80;

/** Resolves once the page has painted what has changed by now. */
export function afterNextPaint(): Promise<void> {
  const { requestAnimationFrame } = globalThis;
  if (!requestAnimationFrame) return Promise.resolve();
  return new Promise((resolve) => {
    setTimeout(resolve, LONGEST_WAIT_MS);
    // `requestAnimationFrame` calls back just before the frame is painted; a timeout that is set there fires after it.
    requestAnimationFrame(() => setTimeout(resolve, 0));
  });
}
