import { createLogger } from "./logger.ts";

const log = createLogger("page");

/** Writes errors and rejected promises that no code has caught into the log, with their place in the code. */
export function logUncaught(): void {
  addEventListener("error", ({ error, message, filename, lineno, colno }) =>
    log.error("Uncaught", error ?? `${message} (${filename}:${lineno}:${colno})`),
  );
  addEventListener("unhandledrejection", ({ reason }) =>
    log.error("Nobody has handled this failure", reason),
  );
}
