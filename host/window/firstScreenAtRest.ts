import { setTimeout as delay } from "node:timers/promises";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";

/** After the window's document stands: by then its first screen is at rest, also on a slow computer. */
const REST_AFTER_MS = 10_000;

/** For work that nobody waits for yet. Fails when the window is gone, and when `signal` says that the program ends. */
export async function firstScreenAtRest(window: AppWindow, signal: AbortSignal): Promise<void> {
  await window.ready();
  await delay(REST_AFTER_MS, undefined, { signal, ref: false });
}
