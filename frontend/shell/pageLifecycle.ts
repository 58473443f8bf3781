import { FLUSH_PAGE } from "../../shared/pages.ts";
import { Signal } from "../../shared/Signal.ts";

interface Flush {
  task: () => unknown;
  limitMs: number;
}

const flushes = new Set<Flush>();

/**
 * Registers a task that must run before the page closes, usually one that saves something. Returns the function that
 * removes it. When the program quits, it waits at most `limitMs` for the task; the host waits at most 10 s for the
 * whole page.
 */
export function onFlush(task: () => unknown, limitMs = 3000): () => void {
  const entry = { task, limitMs };
  flushes.add(entry);
  return () => {
    flushes.delete(entry);
  };
}

/** Runs all registered tasks. If one fails, the others still run. The time limits apply only when the program quits. */
export async function flushPage(isQuitting = false): Promise<void> {
  const run = async ({ task, limitMs }: Flush) =>
    isQuitting ? Promise.race([task(), new Promise((resolve) => setTimeout(resolve, limitMs))]) : task();
  await Promise.allSettled([...flushes].map(run));
  // The host keeps a copy of the page's local storage. It is renewed last, because the registered tasks may have
  // changed the storage.
  await globalThis.window?.__TAVOAGENT_STORAGE_COPY__?.renew().catch(() => {});
}

/** Emitted just before a reload. Listeners store what the user has open, so that he comes back to the same place. */
export const pageReloads = new Signal();

export async function reloadPage(): Promise<void> {
  await flushPage();
  pageReloads.emit();
  location.reload();
}

Object.assign(globalThis, { [FLUSH_PAGE]: flushPage });
