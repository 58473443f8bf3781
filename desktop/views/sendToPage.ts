import { setTimeout as delay } from "node:timers/promises";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";

const PAUSE_MS = 20;

/**
 * Sends a command to a page. Between two documents the browser refuses some commands for a moment, so it is sent again
 * until it works.
 */
export async function sendToPage<Result>(
  session: DevToolsSession,
  method: string,
  params: Record<string, unknown> = {},
  isWanted = () => true,
): Promise<Result | undefined> {
  while (isWanted()) {
    try {
      return await session.send<Result>(method, params);
    } catch (error) {
      // Only this error passes, because the browser is between two documents. Any other means that the page is gone.
      if (!String(error).includes("Not attached to an active page")) break;
    }
    await delay(PAUSE_MS);
  }
  return undefined;
}
