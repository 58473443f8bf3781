const LOCK = "tavo-only-tab";
/**
 * How long a tab waits for the lock that only one tab can hold. When a tab is reloaded, its old page releases the lock
 * only after a moment.
 */
const PATIENCE_MS = 1000;

/**
 * Whether this tab may run the program. Two tabs would run each scheduled task twice, and overwrite each other's
 * settings. A tab that may not run it reloads as soon as the other one is closed.
 */
export function isOnlyTab(): Promise<boolean> {
  // `navigator.locks` exists only on pages that the browser considers secure, and some browsers don't count
  // `app.localhost` among them.
  if (!navigator.locks) return Promise.resolve(true);
  return new Promise((resolve) => {
    let isRefused = false;
    setTimeout(() => {
      isRefused = true;
      resolve(false);
    }, PATIENCE_MS);
    navigator.locks.request(LOCK, () => {
      if (isRefused) location.reload();
      resolve(true);
      return new Promise(() => {});
    });
  });
}
