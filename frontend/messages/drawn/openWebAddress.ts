import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("drawnBlocks");

/** Opens an http or https address in the system's browser. Any other address could start a program, and is ignored. */
export function openWebAddress(address: unknown): void {
  if (typeof address !== "string" || !/^https?:\/\//i.test(address)) return;
  openUrl(address).catch((error) => log.warn("A link could not be opened", error));
}
