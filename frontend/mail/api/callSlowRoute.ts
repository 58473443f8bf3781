import type { ApiRoute } from "../../../shared/api/route.ts";
import { callRoute } from "../../shell/api/localApi.ts";

/** Longer than the host waits for a mail server. If the page gave up first, the user would send the mail again. */
const TIMEOUT_MS = 15 * 60_000;

/** For routes that wait for a mail server. They bypass the page's request queue, which three of them would block. */
export function callSlowRoute<Input extends object, Answer>(
  route: ApiRoute<Input, Answer>,
  input: NoInfer<Input>,
): Promise<Answer> {
  return callRoute(route, input, { unqueued: true, hostName: "mail", timeoutMs: TIMEOUT_MS });
}
