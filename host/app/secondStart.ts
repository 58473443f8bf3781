import type { FastifyInstance } from "fastify";
import { API_PREFIX, type ApiEnvelope } from "../../shared/api/route.ts";
import { comeForward } from "../../shared/api/window.ts";
import { ApiFailure } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";

/** The first copy may still be starting, and answers once it has. */
const ANSWER_LIMIT_MS = 30_000;

/** Whether the copy that holds the port has shown itself to the user, has not, or is another program. */
export async function askRunningCopy(port: number): Promise<"shown" | "hidden" | "foreign"> {
  try {
    const answer = await fetch(`http://127.0.0.1:${port}${API_PREFIX}${comeForward.path}`, {
      signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    });
    const { success } = (await answer.json()) as Partial<ApiEnvelope<unknown>>;
    if (success === undefined) return "foreign";
    return success ? "shown" : "hidden";
  } catch {
    return "foreign";
  }
}

export function comeForwardRoute(show: () => Promise<void>) {
  return (api: FastifyInstance): void => {
    api.addHook("onRequest", async ({ headers }) => {
      // Every browser sends it, and no script can take it away.
      if (headers["sec-fetch-site"] !== undefined) throw new ApiFailure("FORBIDDEN", "Not for pages", 403);
    });
    handle(api, comeForward, async () => {
      await show();
      return { ok: true };
    });
  };
}
