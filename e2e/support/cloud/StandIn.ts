import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { setImmediate as nextTurn } from "node:timers/promises";
import { PAGE_ORIGIN } from "../../../shared/pages.ts";

export interface ServiceRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  /** The members of a form or of a JSON body; of a file its name. */
  body: Record<string, string>;
  files: Record<string, File>;
  headers: IncomingHttpHeaders;
  /** By `performance.now()`. */
  time: number;
}

/** Pieces are sent as they come. */
type ReplyBody = string | Uint8Array | AsyncIterable<string | Uint8Array>;

/** An answer that is not JSON with status 200. */
export class Reply {
  readonly status: number;
  readonly body: ReplyBody;
  readonly headers: Record<string, string>;

  constructor(status: number, body: ReplyBody = "", headers: Record<string, string> = {}) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

/** Each list has the names in the order in which they must come; "name?" may be missing. */
interface RouteRules {
  query?: string[];
  form?: string[];
  /** A form that can hold files. */
  multipart?: string[];
  json?: string[];
  /** Must be there; no others pass a browser's preflight. */
  headers?: string[];
  optionalHeaders?: string[];
  /** For what a sandboxed frame asks; else only the program's page may read the answer. */
  anyOrigin?: boolean;
}

type Handler = (request: ServiceRequest) => object | Promise<object>;

const MULTIPART = "multipart/form-data; boundary=";

/** "hang" never answers, "cut" drops the connection; anything else is the answer. */
type Disturbance = "hang" | "cut" | object;

/** One of the maker's services on 127.0.0.1. What the real one would not take gets status 400 and a line in `refusals`. */
export class StandIn {
  readonly url: string;
  readonly requests: ServiceRequest[] = [];
  readonly refusals: string[] = [];
  /** No request is answered. */
  hangs = false;
  readonly #server: Server;
  readonly #routes = new Map<string, RouteRules & { method: string; handler: Handler }>();
  readonly #disturbances = new Map<string, Disturbance[]>();
  readonly #holds = new Map<string, Promise<void>>();

  private constructor(server: Server) {
    this.#server = server;
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    server.on(
      "request",
      (message, response) => void this.#serve(message, response).catch(() => response.destroy()),
    );
  }

  static async start(): Promise<StandIn> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new StandIn(server);
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  /** What the handler returns is sent as JSON, unless it is a `Reply`. */
  route(method: "GET" | "POST", path: string, rules: RouteRules, handler: Handler): void {
    this.#routes.set(path, { ...rules, method, handler });
  }

  requestsTo(path: string): ServiceRequest[] {
    return this.requests.filter((request) => request.path === path);
  }

  /** For the next requests to the path, one each. */
  disturb(path: string, ...disturbances: Disturbance[]): void {
    this.#disturbances.set(path, disturbances);
  }

  /** The next request to the path gets the answer of its own moment, but only once the returned function is called. */
  hold(path: string): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#holds.set(path, promise);
    return resolve;
  }

  async #serve(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "", headers } = message;
    const { pathname: path, searchParams } = new URL(message.url ?? "/", this.url);
    const route = this.#routes.get(path);
    response.setHeader("Access-Control-Allow-Origin", route?.anyOrigin ? "*" : PAGE_ORIGIN);
    if (method === "OPTIONS" && route) {
      const allowed = [
        ...(route.headers ?? []),
        ...(route.optionalHeaders ?? []),
        ...(route.json ? ["Content-Type"] : []),
      ];
      if (!this.hangs) response.writeHead(204, { "Access-Control-Allow-Headers": allowed.join() }).end();
      return;
    }
    const request = {
      method,
      path,
      query: Object.fromEntries(searchParams),
      ...(await membersOf(await buffer(message), headers["content-type"])),
      headers,
      time: performance.now(),
    };
    this.requests.push(request);

    const fault = route?.method === method ? faultOf(request, route) : "is no route";
    if (fault) this.refusals.push(`${method} ${path} ${fault}`);
    const disturbance = this.hangs ? "hang" : this.#disturbances.get(path)?.shift();
    const answer = disturbance ?? (fault || !route ? new Reply(400, fault) : await route.handler(request));
    const held = this.#holds.get(path);
    this.#holds.delete(path);
    await held;
    if (answer === "cut") response.destroy();
    else if (answer instanceof Reply) await send(response, answer);
    // It may be cached, so that a page which lets the browser do so is found out.
    else if (answer !== "hang") response.writeHead(200, cacheableJson).end(JSON.stringify(answer));
  }
}

async function membersOf(
  sent: Buffer<ArrayBuffer>,
  type = "",
): Promise<Pick<ServiceRequest, "body" | "files">> {
  if (type === "application/json") return { body: JSON.parse(sent.toString()), files: {} };
  if (!type.startsWith(MULTIPART)) {
    return { body: Object.fromEntries(new URLSearchParams(sent.toString())), files: {} };
  }
  const members = [...(await new Response(sent, { headers: { "Content-Type": type } }).formData())];
  return {
    body: Object.fromEntries(
      members.map(([name, value]) => [name, value instanceof File ? value.name : value]),
    ),
    files: Object.fromEntries(
      members.filter((member): member is [string, File] => member[1] instanceof File),
    ),
  };
}

async function send(response: ServerResponse, { status, headers, body }: Reply): Promise<void> {
  response.writeHead(status, headers);
  if (typeof body === "string" || body instanceof Uint8Array) {
    response.end(body);
    return;
  }
  for await (const piece of body) {
    response.write(piece);
    // Else the pieces travel together.
    await nextTurn();
  }
  response.end();
}

const cacheableJson = {
  "Content-Type": "application/json",
  "Cache-Control": "max-age=3600",
  "Set-Cookie": "seen=1",
};

function faultOf({ query, body, headers }: ServiceRequest, rules: RouteRules): string | undefined {
  const { "content-type": sent = "" } = headers;
  const type = rules.json ? "application/json" : rules.form ? "application/x-www-form-urlencoded" : "";
  const isRight = rules.multipart ? sent.startsWith(MULTIPART) : sent === type;
  if (!isRight) return `has the type ${sent}`;
  if (!follows(query, rules.query)) return `has the query ${Object.keys(query)}`;
  if (!follows(body, rules.json ?? rules.form ?? rules.multipart)) return `has the body ${Object.keys(body)}`;
  if (headers.cookie) return "has cookies";
  const missing = rules.headers?.find((name) => !headers[name.toLowerCase()]);
  return missing && `lacks the header ${missing}`;
}

function follows(members: object, names: string[] = []): boolean {
  const expected = names
    .filter((name) => !name.endsWith("?") || name.slice(0, -1) in members)
    .map((name) => name.replace("?", ""));
  return Object.keys(members).join() === expected.join();
}
