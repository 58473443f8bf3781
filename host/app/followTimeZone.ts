const LOOK_EVERY_MS = 60_000;

/**
 * Node.js asks the system for the time zone once, and a laptop travels without ever being quit: its daily tasks would
 * start at the hour of the place where the program did. Taking the variable away, though there is none, has it ask anew.
 */
export function followTimeZone(): void {
  if (process.env.TZ === undefined) setInterval(() => delete process.env.TZ, LOOK_EVERY_MS).unref();
}
