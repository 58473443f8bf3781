import { createServer, type IncomingHttpHeaders, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";

export interface PlatformRequest {
  host: string;
  method: string;
  path: string;
  /** What the route's ":names" stand for. */
  params: Record<string, string>;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** As it was sent. */
  text: string;
  // biome-ignore lint/suspicious/noExplicitAny: each route knows its own form
  json: any;
  /** Aborted when the caller has gone. */
  signal: AbortSignal;
}

/** Anything but a JSON answer with status 200. */
export class PlatformAnswer {
  readonly status: number;
  readonly body: object | string | Uint8Array;

  constructor(status: number, body: object | string | Uint8Array = "") {
    this.status = status;
    this.body = body;
  }
}

type Handler = (request: PlatformRequest) => object | Promise<object>;

/**
 * Plays hosts of chat platforms on 127.0.0.1, each below a path of its own. Like the real ones it sends no CORS header,
 * answers what it doesn't know with 404, and keeps every request.
 */
export class PlatformServer {
  readonly requests: PlatformRequest[] = [];
  /** How far away the platforms are. */
  latencyMs = 0;
  readonly #url: string;
  readonly #server: Server;
  readonly #routes: { host: string; method: string; steps: string[]; handler: Handler }[] = [];
  readonly #refusals = new Map<string, object[]>();

  private constructor(server: Server) {
    this.#url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.#server = server.on("request", (message, response) => {
      const gone = new AbortController();
      response.once("close", () => gone.abort());
      this.#answer(message, gone.signal)
        .then((answer) => {
          const { status, body } = answer instanceof PlatformAnswer ? answer : { status: 200, body: answer };
          const isJson = typeof body === "object" && !(body instanceof Uint8Array);
          response.writeHead(status, { "Content-Type": isJson ? "application/json" : "text/plain" });
          response.end(isJson ? JSON.stringify(body) : body);
        })
        .catch(() => response.destroy());
    });
  }

  static async start(): Promise<PlatformServer> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new PlatformServer(server);
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  /** Where a host is found: for requests that name their address themselves. */
  addressOf(host: string): string {
    return `${this.#url}/${host}`;
  }

  /** The pairs that put this server in the place of the hosts that it serves. */
  get vendorHosts(): string {
    const hosts = new Set(this.#routes.map(({ host }) => host));
    return [...hosts].map((host) => `${host}=${this.addressOf(host)}`).join(" ");
  }

  /** `route` is a method and a path, such as "POST /messages/:id/reply". */
  route(host: string, route: string, handler: Handler): void {
    const [method = "", path = ""] = route.split(" ");
    this.#routes.push({ host, method, steps: path.split("/"), handler });
  }

  /** The next requests to a path get these answers, one each, and have no other effect. */
  answerNext(path: string, ...answers: object[]): void {
    this.#refusals.set(path, answers);
  }

  requestsTo(path: string): PlatformRequest[] {
    return this.requests.filter((request) => request.path === path);
  }

  async #answer(message: IncomingMessage, signal: AbortSignal): Promise<object> {
    const { pathname, searchParams } = new URL(message.url ?? "/", this.#url);
    const [, host = "", ...steps] = pathname.split("/");
    const path = `/${steps.join("/")}`;
    const sent = await text(message);
    const request: PlatformRequest = {
      host,
      method: message.method ?? "",
      path,
      params: {},
      query: Object.fromEntries(searchParams),
      headers: message.headers,
      text: sent,
      json: sent && isJson(message) ? JSON.parse(sent) : undefined,
      signal,
    };
    this.requests.push(request);
    if (this.latencyMs) await delay(this.latencyMs);
    const answer = this.#refusals.get(path)?.shift();
    if (answer) return answer;
    for (const route of this.#routes) {
      if (route.host !== host || route.method !== request.method) continue;
      const params = matched(route.steps, ["", ...steps]);
      if (params) return route.handler({ ...request, params });
    }
    return new PlatformAnswer(404, "404 page not found");
  }
}

function isJson({ headers }: IncomingMessage): boolean {
  return headers["content-type"]?.startsWith("application/json") === true;
}

function matched(pattern: string[], steps: string[]): Record<string, string> | undefined {
  if (pattern.length !== steps.length) return undefined;
  const params: Record<string, string> = {};
  for (const [place, step] of pattern.entries()) {
    const actual = steps[place] ?? "";
    if (step.startsWith(":")) params[step.slice(1)] = decodeURIComponent(actual);
    else if (step !== actual) return undefined;
  }
  return params;
}
