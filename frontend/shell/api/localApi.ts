import type { ApiEnvelope, ApiRefusal, ApiRoute } from "../../../shared/api/route.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";
import { failureInWords } from "../i18n/failureInWords.ts";
import { format, getI18n } from "../i18n/language.ts";
import { LocalApiRequestScheduler, requestPriority } from "./LocalApiRequestScheduler.ts";

const DEFAULT_BASE = "http://127.0.0.1:21777/api/v1";
const REQUEST_TIMEOUT_MS = 30_000;
/** The time limit of calls that wait for the user: he may leave a dialog open over lunch. */
const USER_TIMEOUT_MS = 24 * 3_600_000;

/** The host has refused a call. Callers branch on `code`. "NOT_FOUND" on a known route: this host does not have it. */
export class ApiError extends Error {
  override readonly name = "ApiError";
  readonly code: string;
  /** Additional data that some routes send with a refusal. The route's file in `shared/api` describes it. */
  readonly details: unknown;
  /** Set when the message is one of the program's own texts, and not that of a library or an outside server. */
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

/** The address of the host's API, without a trailing slash. Ask at each use: the configuration may arrive late. */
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

/**
 * The API's address under another host name. A browser opens at most six connections to one name, and every name that
 * ends in `.localhost` leads to the host.
 */
export function getApiBaseAs(hostName: string): string {
  return getApiBase().replace("//127.0.0.1:", `//${hostName}.localhost:`);
}

/**
 * The host name for calls that wait for an outside server. Each server gets a name of its own, and so its own
 * connections: if it doesn't answer, only calls to the same server have to wait.
 */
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
  /** In milliseconds. Without it, a call may take 30 seconds, and one with `unqueued` a day. */
  timeoutMs?: number;
  /** For calls that wait for the user, who may take hours: they must not occupy a place in the queue. */
  unqueued?: boolean;
  /**
   * For unqueued calls of which there may be many: with a host name of their own, they leave the browser's six
   * connections to the others.
   */
  hostName?: string;
  /**
   * For calls while the page closes: the browser still finishes those of up to 64 KiB (`keepalive`). They have to be
   * `unqueued` too, because the queue ends with the page.
   */
  outlivesPage?: boolean;
}

/** Makes one call when its turn comes, so that writes of conversations and files don't wait behind many reads. */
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

/** The host's refusal as an error. If the message is one of the program's own, it is in the user's language. */
export function refusalOf({ code, message, details, key, values }: ApiRefusal): ApiError {
  const failure = key === undefined ? undefined : { code: key, message, ...(values && { values }) };
  const said = failure ? failureInWords(failure) : message;
  return new ApiError(code, explanationOf(code, message) ?? said, details, failure);
}

/** Plain words for a file error such as ENOENT, whose own message means nothing to most users. */
function explanationOf(code: string, message: string): string | undefined {
  const { fileInUse, fileMissing, fileForbidden, diskFull } = getI18n().runtime.api;
  if (code === "FILE_IN_USE") return fileInUse;
  const [systemCode = ""] = /^E[A-Z]+(?=: )/.exec(message) ?? [];
  return { ENOENT: fileMissing, EACCES: fileForbidden, EPERM: fileForbidden, ENOSPC: diskFull }[systemCode];
}

/** Makes one call at once, without the queue. Returns the host's whole answer, also when it is a refusal. */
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
