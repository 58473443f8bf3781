const PERIOD_MS = 1000;

/**
 * Calls `check` every second until the returned function is called. A check that comes late is left out: the page or
 * the computer has slept, and the events that `check` would miss are still waiting to be handled.
 */
export function everySecond(check: () => void): () => void {
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    const isLate = now - last > 2 * PERIOD_MS;
    last = now;
    if (!isLate) check();
  }, PERIOD_MS);
  return () => clearInterval(timer);
}
