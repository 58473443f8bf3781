import type { FastifyInstance } from "fastify";
import { API_PREFIX, type ApiEnvelope } from "../../shared/api/route.ts";
import { comeForward } from "../../shared/api/window.ts";
import { ApiFailure } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";
import { LocalPort } from "../api/LocalPort.ts";

/** The first copy may still be starting or ending, and answers once it has. The longest end takes two minutes. */
const ANSWER_LIMIT_MS = 150_000;

/** Whether the copy that holds the port has shown itself to the user, has not, has ended meanwhile, or is another program. */
export async function askRunningCopy(
  port: number,
  limitMs = ANSWER_LIMIT_MS,
): Promise<"shown" | "hidden" | "ended" | "foreign"> {
  try {
    const answer = await fetch(`http://127.0.0.1:${port}${API_PREFIX}${comeForward.path}`, {
      signal: AbortSignal.timeout(limitMs),
    });
    const { success } = (await answer.json()) as Partial<ApiEnvelope<unknown>>;
    if (success === undefined) return "foreign";
    return success ? "shown" : "hidden";
  } catch (error) {
    if (await isFree(port)) return "ended";
    // Other programs answer something, or hang up.
    return (error as Error).name === "TimeoutError" ? "hidden" : "foreign";
  }
}

async function isFree(port: number): Promise<boolean> {
  try {
    await (await LocalPort.take(port, "127.0.0.1")).release();
    return true;
  } catch {
    return false;
  }
}

export function comeForwardRoute(show: () => Promise<void>, isQuitting: () => boolean) {
  return (api: FastifyInstance): void => {
    api.addHook("onRequest", async ({ headers }) => {
      // Every browser sends it, and no script can take it away.
      if (headers["sec-fetch-site"] !== undefined) throw new ApiFailure("FORBIDDEN", "Not for pages", 403);
    });
    handle(api, comeForward, async () => {
      // The user has quit and starts the program again: the end of the connection says that the port is free.
      if (isQuitting()) await new Promise(() => {});
      await show();
      return { ok: true };
    });
  };
}
