const PERIOD_MS = 1000;

/**
 * Calls `check` every second until the returned function is called. `check` finds out when the microphone or the speech
 * model last sent anything. After the page or the computer has slept, their messages still wait to be handled, so a
 * late check is left out.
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
