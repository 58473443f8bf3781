import type { ApiRoute } from "../../../shared/api/route.ts";
import { callRoute } from "../../shell/api/localApi.ts";

/** Above what the host allows a server: a send that the page gives up on is sent again by hand. */
const TIMEOUT_MS = 15 * 60_000;

/** For what waits for a mail server. It keeps out of the page's queue, which three such calls would stop. */
export function callSlowRoute<Input extends object, Answer>(
  route: ApiRoute<Input, Answer>,
  input: NoInfer<Input>,
): Promise<Answer> {
  return callRoute(route, input, { unqueued: true, hostName: "mail", timeoutMs: TIMEOUT_MS });
}
