import { FLUSH_PAGE } from "../../shared/pages.ts";
import { Signal } from "../../shared/Signal.ts";

interface Flush {
  task: () => unknown;
  limitMs: number;
}

const flushes = new Set<Flush>();

/**
 * Adds what must be saved before the page goes away. Returns the function that takes it out again. Quitting waits no
 * longer for it than `limitMs`; the host itself waits 10 s for the page.
 */
export function onFlush(task: () => unknown, limitMs = 3000): () => void {
  const entry = { task, limitMs };
  flushes.add(entry);
  return () => {
    flushes.delete(entry);
  };
}

/** One failure does not stop the others. Only quitting keeps to their limits. */
export async function flushPage(isQuitting = false): Promise<void> {
  const run = async ({ task, limitMs }: Flush) =>
    isQuitting ? Promise.race([task(), new Promise((resolve) => setTimeout(resolve, limitMs))]) : task();
  await Promise.allSettled([...flushes].map(run));
  // After what the others have stored, and taken out of the storage.
  await globalThis.window?.__TAVOAGENT_STORAGE_COPY__?.renew().catch(() => {});
}

/** The page goes, and comes back in the same place. */
export const pageReloads = new Signal();

export async function reloadPage(): Promise<void> {
  await flushPage();
  pageReloads.emit();
  location.reload();
}

Object.assign(globalThis, { [FLUSH_PAGE]: flushPage });
