import { FLUSH_PAGE } from "../../shared/pages.ts";

type Flush = () => unknown;

const flushes = new Set<Flush>();

/** Adds what must be saved before the page goes away. Returns the function that takes it out again. */
export function onFlush(task: Flush): () => void {
  const entry = () => task();
  flushes.add(entry);
  return () => {
    flushes.delete(entry);
  };
}

/** Runs before a reload, and when the host is about to quit; one failure does not stop the others. */
export async function flushPage(): Promise<void> {
  await Promise.allSettled([...flushes].map(async (flush) => flush()));
}

export async function reloadPage(): Promise<void> {
  await flushPage();
  location.reload();
}

Object.assign(globalThis, { [FLUSH_PAGE]: flushPage });
