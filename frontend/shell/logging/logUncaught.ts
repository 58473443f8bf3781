import { createLogger } from "./logger.ts";

const log = createLogger("page");

/** What nobody has caught is found in the day's log, with its place. */
export function logUncaught(): void {
  addEventListener("error", ({ error, message, filename, lineno, colno }) =>
    log.error("Uncaught", error ?? `${message} (${filename}:${lineno}:${colno})`),
  );
  addEventListener("unhandledrejection", ({ reason }) =>
    log.error("Nobody has handled this failure", reason),
  );
}
