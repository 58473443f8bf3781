import { log } from "../log.ts";

/** An error that nobody has caught must not end the program, and with it the user's running tasks. */
export function surviveFailures(): void {
  for (const kind of ["uncaughtException", "unhandledRejection"] as const) {
    process.on(kind, (error: unknown) => log("TavoAgent", "Nobody has handled this failure:", error));
  }
}
