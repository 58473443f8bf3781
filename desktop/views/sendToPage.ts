import { setTimeout as delay } from "node:timers/promises";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";

const PAUSE_MS = 20;

/** The browser refuses some commands in the moment between two documents: they are sent until it is over. */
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
      // Any other failure means that the page is gone.
      if (!String(error).includes("Not attached to an active page")) break;
    }
    await delay(PAUSE_MS);
  }
  return undefined;
}
