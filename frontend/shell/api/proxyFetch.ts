import {
  fetchOutside,
  type OutsideAnswer,
  type OutsideFailure,
  type OutsideRequest,
} from "../../../shared/api/outsideFetch.ts";
import type { ApiEnvelope } from "../../../shared/api/route.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";
import { apiHeaders, getApiBaseAs, hostNameFor, refusalOf } from "./localApi.ts";

export const TAVO_PROXY_TIMEOUT_HEADER = "x-tavoagent-proxy-timeout-ms";
const DEFAULT_TIMEOUT_MS = 15_000;
const MAX_TIMEOUT_MS = 300_000;

/** Answers with these statuses have no body, and a `Response` refuses to be made with one. */
const bodilessStatuses = new Set([204, 205, 304]);

/** The host could not get an answer from the outside server. */
export class ProxyFetchError extends Error {
  override readonly name = "ProxyFetchError";
  readonly code: string;
  /** Whether the outside server may have received the request. Sending it again could then do its work twice. */
  readonly isSent: boolean;
  /** A code and values from which pages form the error message in the user's language. */
  readonly failure: FailureReport | undefined;

  constructor(code: string, message: string, isSent = true, failure?: FailureReport) {
    super(message);
    this.failure = failure;
    this.code = code;
    this.isSent = isSent;
  }
}

export function isProxyTimeoutError(error: unknown): boolean {
  if (typeof error !== "object" || error === null) return false;
  const { code, message } = error as { code?: unknown; message?: unknown };
  if (code === "TIMEOUT") return true;
  return !(error instanceof ProxyFetchError) && /request timed out/i.test(String(message ?? ""));
}

/** A `fetch` for outside servers. The host makes the request, so the browser's cross-origin rules don't apply. */
export function proxyFetch(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  return fetchThrough(undefined, input, init);
}

/**
 * A `proxyFetch` for requests that stay open for long. With `hostName` they have their own connections, and take none
 * of the browser's six away from others.
 */
export function proxyFetchAs(hostName: string): typeof fetch {
  return (input, init) => fetchThrough(hostName, input, init);
}

async function fetchThrough(
  hostName: string | undefined,
  input: RequestInfo | URL,
  init: RequestInit = {},
): Promise<Response> {
  const { signal, ...request } = await describeRequest(input, init);
  if (signal?.aborted) throw new DOMException("The operation was aborted", "AbortError");
  const response = await fetch(getApiBaseAs(hostName ?? hostNameFor(request.url)) + fetchOutside.path, {
    method: fetchOutside.method,
    headers: apiHeaders(),
    body: JSON.stringify(request satisfies OutsideRequest),
    signal,
  });
  const envelope = (await response.json()) as ApiEnvelope<OutsideAnswer>;
  if (envelope.success !== true) {
    const code = envelope.error?.code || "HTTP_PROXY_ERROR";
    const { isSent } = (envelope.error?.details ?? {}) as Partial<OutsideFailure>;
    const said = envelope.error?.message || `HTTP proxy error: ${code}`;
    const { message, failure } = refusalOf({ ...envelope.error, code, message: said });
    throw new ProxyFetchError(code, message, isSent, failure);
  }
  const { body, status, statusText, headers } = envelope.data;
  return new Response(bodilessStatuses.has(status) ? null : body, { status, statusText, headers });
}

/** Like the browser's own `fetch`, takes what `init` lacks from the `Request` object. */
async function describeRequest(
  input: RequestInfo | URL,
  init: RequestInit,
): Promise<OutsideRequest & { signal: AbortSignal | null | undefined }> {
  const request = input instanceof Request ? input : undefined;
  const headers = Object.fromEntries(new Headers(init.headers ?? request?.headers));
  const timeout = takeProxyTimeout(headers);
  let body = textBody(init.body);
  if (init.body instanceof URLSearchParams) {
    headers["content-type"] ??= "application/x-www-form-urlencoded;charset=UTF-8";
  }
  if (request?.body && body === undefined) body = strictText(await request.clone().arrayBuffer());
  return {
    url: request?.url ?? String(input),
    method: init.method ?? request?.method ?? "GET",
    headers,
    ...(body !== undefined && { body }),
    timeout,
    signal: init.signal ?? request?.signal,
  };
}

function textBody(body: BodyInit | null | undefined): string | undefined {
  if (body === undefined || body === null) return undefined;
  if (typeof body === "string" || body instanceof URLSearchParams) return String(body);
  throw new TypeError("Only a text can be sent to an outside host");
}

/** Throws when the bytes are not valid UTF-8. */
function strictText(bytes: ArrayBuffer): string {
  return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
}

/** Takes the time limit out of the headers: it is meant for the host, and must not go to the outside server. */
export function takeProxyTimeout(headers: Record<string, string>, fallback = DEFAULT_TIMEOUT_MS): number {
  const name = Object.keys(headers).find((header) => header.toLowerCase() === TAVO_PROXY_TIMEOUT_HEADER);
  if (name === undefined) return fallback;
  const timeout = Number(headers[name]);
  delete headers[name];
  return Number.isFinite(timeout) && timeout > 0 ? Math.min(Math.round(timeout), MAX_TIMEOUT_MS) : fallback;
}

/** Wraps a `fetch` so that the host waits up to `timeoutMs` for the outside server's answer to begin. */
export function withProxyTimeout(fetchImpl: typeof fetch, timeoutMs: number): typeof fetch {
  return (input, init) => {
    const headers = new Headers(input instanceof Request ? input.headers : undefined);
    for (const [name, value] of new Headers(init?.headers)) headers.set(name, value);
    headers.set(TAVO_PROXY_TIMEOUT_HEADER, String(timeoutMs));
    return fetchImpl(input, { ...init, headers });
  };
}

/** The `fetch` for outside servers: `proxyFetch` in a page, the platform's own elsewhere. */
export async function getDesktopFetch(proxyTimeoutMs?: number): Promise<typeof fetch> {
  if (typeof window === "undefined") return fetch;
  return proxyTimeoutMs === undefined ? proxyFetch : withProxyTimeout(proxyFetch, proxyTimeoutMs);
}
