import type { AppWindow } from "../../desktop/window/AppWindow.ts";

const LOOK_EVERY_MS = 60_000;

/**
 * Node.js asks the system for the time zone only once. When a laptop travels while the program runs, daily tasks would
 * go on starting by the clock of the old place. Deleting `TZ`, even if it is not set, makes Node.js ask again.
 */
export function followTimeZone(window?: AppWindow): void {
  const look = async () => {
    if (process.platform === "win32") {
      // On Windows, Node.js keeps the zone that `TZ` named last. So `TZ` first gets the current zone, which the
      // window's browser knows.
      const zone = await window?.evaluate<string>("Intl.DateTimeFormat().resolvedOptions().timeZone");
      if (zone) process.env.TZ = zone;
    }
    delete process.env.TZ;
  };
  if (process.env.TZ === undefined) setInterval(() => void look().catch(() => {}), LOOK_EVERY_MS).unref();
}
