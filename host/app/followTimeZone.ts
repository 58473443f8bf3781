import type { AppWindow } from "../../desktop/window/AppWindow.ts";

const LOOK_EVERY_MS = 60_000;

/**
 * Node.js asks the system for the time zone once, and a laptop travels without ever being quit: its daily tasks would
 * start at the hour of the place where the program did. Taking the variable away, though there is none, has it ask anew.
 */
export function followTimeZone(window?: AppWindow): void {
  const look = async () => {
    if (process.platform === "win32") {
      // There it keeps what the variable said last. The window's browser knows where the computer is.
      const zone = await window?.evaluate<string>("Intl.DateTimeFormat().resolvedOptions().timeZone");
      if (zone) process.env.TZ = zone;
    }
    delete process.env.TZ;
  };
  if (process.env.TZ === undefined) setInterval(() => void look().catch(() => {}), LOOK_EVERY_MS).unref();
}
