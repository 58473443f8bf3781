import { log } from "../log.ts";

/** One forgotten failure must not end the user's tasks, whether a callback throws it or a promise. */
export function surviveFailures(): void {
  for (const kind of ["uncaughtException", "unhandledRejection"] as const) {
    process.on(kind, (error: unknown) => log("TavoAgent", "Nobody has handled this failure:", error));
  }
}
