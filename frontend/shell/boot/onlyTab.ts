const LOCK = "tavo-only-tab";
/** A page that is being loaded anew gets the lock as soon as the old one is gone. */
const PATIENCE_MS = 1000;

/**
 * Whether this tab may run the program: two would run every schedule twice, and overwrite each other's settings. One
 * that may not begins afresh as soon as the other is closed.
 */
export function isOnlyTab(): Promise<boolean> {
  // Browsers keep locks from pages that they don't take for safe, and some don't know the host's local name.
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
