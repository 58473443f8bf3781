import type { ApiEnvelope, ApiRefusal, ApiRoute } from "../../../shared/api/route.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";
import { failureInWords } from "../i18n/failureInWords.ts";
import { format, getI18n } from "../i18n/language.ts";
import { LocalApiRequestScheduler, requestPriority } from "./LocalApiRequestScheduler.ts";

const DEFAULT_BASE = "http://127.0.0.1:21777/api/v1";
const REQUEST_TIMEOUT_MS = 30_000;
/** A dialog may stay open over lunch. */
const USER_TIMEOUT_MS = 24 * 3_600_000;

/** The host's refusal. Callers branch on `code`: "NOT_FOUND" on a route marks a host that lacks it. */
export class ApiError extends Error {
  override readonly name = "ApiError";
  readonly code: string;
  /** What some routes add; the route's file in `shared/api` says what. */
  readonly details: unknown;
  /** Set when the message is one of the program's own texts. */
  readonly failure: FailureReport | undefined;

  constructor(code: string, message: string, details?: unknown, failure?: FailureReport) {
    super(message);
    this.code = code;
    this.details = details;
    this.failure = failure;
  }
}

/** No answer in time; the host may still finish the work. */
export class ApiTimeoutError extends Error {
  override readonly name = "ApiTimeoutError";
  readonly path: string;
  readonly timeoutMs: number;

  constructor(path: string, timeoutMs: number) {
    super(format(getI18n().runtime.api.timeout, { path, seconds: Math.ceil(timeoutMs / 1000) }));
    this.path = path;
    this.timeoutMs = timeoutMs;
  }
}

/** Without a trailing slash; found anew at each call, so it follows the configuration once that is there. */
export function getApiBase(): string {
  const built = import.meta.env.TAVOAGENT_BUILD_API_BASE?.trim();
  if (built) return built.replace(/\/+$/, "");
  return getConfiguredApiBase();
}

export function getConfiguredApiBase(): string {
  if (typeof window === "undefined") return DEFAULT_BASE;
  const configured = window.__TAVOAGENT_CONFIG__?.apiBase?.trim();
  if (configured) return configured.replace(/\/+$/, "");
  if (window.__TAVOAGENT_CONFIG_LOADER__) return DEFAULT_BASE;
  return /^https?:$/.test(location.protocol) ? `${location.origin}/api/v1` : DEFAULT_BASE;
}

/** A browser opens six connections to one host name at most, and all names below "localhost" lead to the host. */
export function getApiBaseAs(hostName: string): string {
  return getApiBase().replace("//127.0.0.1:", `//${hostName}.localhost:`);
}

/** For calls that wait for an outside host: while it is silent, only calls to the same one wait with them. */
export function hostNameFor(outsideUrl: string): string {
  const steps = URL.parse(outsideUrl)?.hostname.match(/[\w-]+/g) ?? [];
  return [...steps, "outside"].join(".");
}

export function getApiToken(): string {
  return (typeof window !== "undefined" && window.__TAVOAGENT_CONFIG__?.apiToken) || "";
}

export function apiHeaders(): Record<string, string> {
  return { "Content-Type": "application/json", "X-TavoAgent-Token": getApiToken() };
}

const scheduler = new LocalApiRequestScheduler();

interface CallOptions {
  /** For calls to slow outside hosts. */
  timeoutMs?: number;
  /** For calls that wait for the user: they take as long as he does, and must not hold a place in the queue. */
  unqueued?: boolean;
  /** For unqueued calls that may be many: under a name of their own they use up nobody else's connections. */
  hostName?: string;
  /** For unqueued calls at the page's end: it does not take them along. Browsers carry no more than 64 KiB so. */
  outlivesPage?: boolean;
}

/** Makes one call in its turn: journal and file writes are never stuck behind bulk reads. */
function request<Answer>(
  method: string,
  path: string,
  body?: unknown,
  {
    unqueued = false,
    hostName,
    outlivesPage,
    timeoutMs = unqueued ? USER_TIMEOUT_MS : REQUEST_TIMEOUT_MS,
  }: CallOptions = {},
): Promise<Answer> {
  const run = () => executeRequest<Answer>(method, path, body, timeoutMs, hostName, outlivesPage);
  return unqueued ? run() : scheduler.schedule(requestPriority(path), run);
}

async function executeRequest<Answer>(
  method: string,
  path: string,
  body: unknown,
  timeoutMs: number,
  hostName: string | undefined,
  outlivesPage: boolean | undefined,
): Promise<Answer> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    const init = { signal: abort.signal, keepalive: outlivesPage };
    const envelope = await fetchEnvelope<Answer>(method, path, body, init, hostName);
    if (envelope.success !== true) throw refusalOf(envelope.error);
    return envelope.data;
  } catch (error) {
    if (abort.signal.aborted) throw new ApiTimeoutError(path, timeoutMs);
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** The host's refusal, in the user's language where the words are the program's own. */
export function refusalOf({ code, message, details, key, values }: ApiRefusal): ApiError {
  const failure = key === undefined ? undefined : { code: key, message, ...(values && { values }) };
  const said = failure ? failureInWords(failure) : message;
  return new ApiError(code, explanationOf(code, message) ?? said, details, failure);
}

/** What the system says of a file means nothing to most users. */
function explanationOf(code: string, message: string): string | undefined {
  const { fileInUse, fileMissing, fileForbidden, diskFull } = getI18n().runtime.api;
  if (code === "FILE_IN_USE") return fileInUse;
  const [systemCode = ""] = /^E[A-Z]+(?=: )/.exec(message) ?? [];
  return { ENOENT: fileMissing, EACCES: fileForbidden, EPERM: fileForbidden, ENOSPC: diskFull }[systemCode];
}

/** One call at once, whatever the queue holds; gives the host's answer as it came. */
export async function fetchEnvelope<Answer>(
  method: string,
  path: string,
  body: unknown,
  init?: Pick<RequestInit, "signal" | "keepalive">,
  hostName?: string,
): Promise<ApiEnvelope<Answer>> {
  const response = await fetch((hostName ? getApiBaseAs(hostName) : getApiBase()) + path, {
    method,
    headers: apiHeaders(),
    ...init,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  return response.json();
}

/** Calls a route of `shared/api`: path members fill the path, the others go into the query or the body. */
export function callRoute<Input extends object, Answer>(
  route: ApiRoute<Input, Answer>,
  input: Input,
  options?: CallOptions,
): Promise<Answer> {
  const rest = { ...input } as Record<string, unknown>;
  const path = route.path.replace(/:(\w+)/g, (_, name: string) => {
    const value = rest[name];
    delete rest[name];
    return encodeURIComponent(String(value));
  });
  return route.inputIn === "query"
    ? request(route.method, path + queryText(rest), undefined, options)
    : request(route.method, path, rest, options);
}

function queryText(members: Record<string, unknown>): string {
  const given = Object.entries(members).filter(([, value]) => value !== undefined && value !== null);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return query && `?${query}`;
}
