import { setTimeout as delay } from "node:timers/promises";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";

/** How long after the document has loaded the first screen is surely complete, even on a slow computer. */
const REST_AFTER_MS = 10_000;

/**
 * Waits until the window's first screen is complete, for work that nobody is waiting for yet. Fails when the window is
 * closed, or when `signal` says that the program ends.
 */
export async function firstScreenAtRest(window: AppWindow, signal: AbortSignal): Promise<void> {
  await window.ready();
  await delay(REST_AFTER_MS, undefined, { signal, ref: false });
}
