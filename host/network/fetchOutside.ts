import type { OutsideAnswer, OutsideFailure, OutsideRequest } from "../../shared/api/outsideFetch.ts";
import { ownReportOf } from "../../shared/failures/Failure.ts";
import { ApiFailure, messageOf } from "../api/ApiFailure.ts";
import type { Untrusted } from "../api/handle.ts";
import { readBody } from "./readBody.ts";
import { type Dispatcher, usualDispatcher } from "./usualDispatcher.ts";

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_BODY_BYTES = 32 * 2 ** 20;

export const defaultHeaders = {
  "User-Agent":
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) TavoAgent/1.0 Safari/537.36",
  Accept: "application/json,text/plain,*/*",
  "Cache-Control": "no-cache",
  Pragma: "no-cache",
};

/**
 * Makes a request to an outside host for a page. `timeout` limits only the wait for the answer's headers. The error
 * "TIMEOUT" means that the request was sent: the host may have carried it out, so callers must not repeat it.
 */
export async function fetchOutside(
  { url, method, headers, body, timeout, responseType }: Untrusted<OutsideRequest>,
  fetchFrom: typeof fetch,
): Promise<OutsideAnswer> {
  if (typeof url !== "string" || url === "") throw new ApiFailure("INVALID_PARAMS", "url is required");
  const limit = Number(timeout ?? DEFAULT_TIMEOUT_MS);
  if (limit <= 0) throw timedOut();
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(), limit);
  let isSent = false;
  const onSend = () => {
    isSent = true;
  };
  try {
    const answer = await fetchFrom(url, {
      method: typeof method === "string" && method !== "" ? method : "GET",
      headers: mergedHeaders(headers),
      body: typeof body === "string" && body !== "" ? body : null,
      signal: deadline.signal,
      dispatcher: telling(onSend),
    });
    clearTimeout(timer);
    const bytes = await readBody(answer, MAX_BODY_BYTES);
    return {
      ok: answer.ok,
      status: answer.status,
      statusText: answer.statusText,
      headers: Object.fromEntries(answer.headers),
      body: responseType === "base64" ? bytes.toString("base64") : new TextDecoder().decode(bytes),
    };
  } catch (error) {
    const isLate = deadline.signal.aborted;
    if (isLate && isSent) throw timedOut();
    const reason = isLate ? "fetch failed: no connection in time" : describeFetchFailure(error);
    const details: OutsideFailure = { isSent };
    throw new ApiFailure("HTTP_FETCH_ERROR", reason, 502, details, ownReportOf((error as Error).cause));
  } finally {
    clearTimeout(timer);
  }
}

function timedOut(): ApiFailure {
  return new ApiFailure("TIMEOUT", "Request timed out", 504);
}

/**
 * A dispatcher that calls `onSend` just before the request is sent. By then the connection stands, through the proxy if
 * there is one.
 */
export function telling(onSend: () => void, way = usualDispatcher()): Dispatcher {
  return {
    dispatch(options, handler) {
      const { onRequestStart } = handler;
      handler.onRequestStart = (...given) => {
        onSend();
        onRequestStart?.apply(handler, given);
      };
      return way.dispatch(options, handler);
    },
  } as Dispatcher;
}

/** A caller's header replaces the default of the same name, whatever its case. */
function mergedHeaders(given: unknown): Headers {
  const headers = new Headers(defaultHeaders);
  for (const [name, value] of Object.entries(given ?? {})) headers.set(name, String(value));
  return headers;
}

/** `fetch` itself only says "fetch failed". The error's `cause` tells why. */
export function describeFetchFailure(error: unknown): string {
  const cause = (error as Error).cause as NodeJS.ErrnoException | undefined;
  const reason = cause?.message || cause?.code;
  return reason ? `${messageOf(error)}: ${reason}` : messageOf(error);
}
