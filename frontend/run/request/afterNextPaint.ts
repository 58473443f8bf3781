/** In a window that nobody sees, the browser paints nothing. */
const LONGEST_WAIT_MS = 80;

/** Resolves once the page has painted what has changed by now. */
export function afterNextPaint(): Promise<void> {
  const { requestAnimationFrame } = globalThis;
  if (!requestAnimationFrame) return Promise.resolve();
  return new Promise((resolve) => {
    setTimeout(resolve, LONGEST_WAIT_MS);
    // The frame's callbacks run before it is painted, a task after it.
    requestAnimationFrame(() => setTimeout(resolve, 0));
  });
}
