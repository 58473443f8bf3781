const PERIOD_MS = 1000;

/**
 * Gives the function that ends the checks. One that comes late is left out: the page or the computer has slept, and
 * what the check would miss is waiting behind it.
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
