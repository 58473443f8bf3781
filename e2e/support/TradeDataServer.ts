/*
 * Plays several HTTP services on one local server and tells them apart by the first step of the
 * path. A test queues answers with `play` and points the program here with `env`. Each request is
 * checked, recorded in `requests` and then given the next answer if its key is right. A failed
 * check ends as a 400 and an entry in `refusals`.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type ServiceName, type ServiceTable, serviceVariable } from "../../shared/services.ts";

export const SKILL_KEY = "sk-skill-0f3a9c1e77d2";

const FORM = "application/x-www-form-urlencoded";
const JSON_TYPE = "application/json";
/**
 * In lower case, as Node gives header names. A request may carry only the one that its service
 * expects.
 */
const CREDENTIAL_HEADERS = ["x-api-key", "authorization", "authtoken"];
/** No multiple of three, so that pieces end inside Chinese characters. */
const PIECE_BYTES = 37;

/**
 * For each service: the content type it demands, the header that holds the key, and its "METHOD
 * /path" pairs. The property names are also the first steps of the paths.
 */
const SERVICES = {
  yellowPage: { type: FORM, header: "x-api-key", paths: ["POST /skill/domaininfo/queryYellowPage"] },
  mapSearch: {
    type: JSON_TYPE,
    header: "authorization",
    paths: ["POST /QDAiAgentSkill/MapsSearchTask/stream"],
  },
  domainData: {
    type: JSON_TYPE,
    header: "authtoken",
    paths: [
      "POST /DomainData/api/skill/socialMediaQuery",
      "POST /DomainData/api/skill/socialMediaDomainQuery",
    ],
  },
  customs: {
    type: FORM,
    header: "x-api-key",
    paths: [
      "queryHsCodeProductSkill",
      "queryImporterSkill",
      "queryExporterSkill",
      "queryLast20Record",
      "TradeIntelligenceAnalysis",
      "queryShippingInfo",
    ].map((name) => `POST /${name}`),
  },
  contact: {
    type: JSON_TYPE,
    header: "authorization",
    paths: [
      "POST /GetCompanyDetailByDomains",
      "GET /GetCompanyDetailByCompanyName",
      "GET /GetCompanyDetailByUniversalName",
    ],
  },
} satisfies Partial<Record<ServiceName, unknown>>;

/** `stalls` leaves the answer open after its body. A body that is no text is sent as JSON. */
type Answer = { body: unknown; status?: number; stalls?: boolean };

/** The five trade-data services, each below a path of its own. What they would refuse is listed in `refusals`. */
export class TradeDataServer {
  readonly services: ServiceTable;
  /** By the last step of the path, with the form, JSON body or query that came. */
  readonly requests: { name: string; input: unknown }[] = [];
  readonly refusals: string[] = [];
  /**
   * One queue for all services: requests take from it in the order in which their bodies have been
   * read.
   */
  readonly #answers: Answer[] = [];
  readonly #server: Server;

  private constructor(server: Server) {
    // The port is known only once the server listens, so `start` waits for that before it
    // constructs.
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.services = Object.fromEntries(Object.keys(SERVICES).map((name) => [name, `${url}/${name}`]));
    this.#server = server.on("request", (request, response) => {
      this.#serve(request, response).catch((error) => {
        // A caller that is stopped in the middle of his request has not asked.
        if (response.destroyed) return;
        this.refusals.push(`${request.method} ${request.url}: ${error.message}`);
        response.writeHead(400).end(error.message);
      });
    });
  }

  static async start(): Promise<TradeDataServer> {
    const server = createServer();
    // Port 0 lets the system choose a free one.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new TradeDataServer(server);
  }

  get env(): Record<string, string> {
    return Object.fromEntries(
      Object.entries(this.services).map(([name, url]) => [serviceVariable(name as ServiceName), url]),
    );
  }

  /** Adds answers for the next requests that have the right key, one each. */
  play(...answers: Answer[]): void {
    this.#answers.push(...answers);
  }

  async stop(): Promise<void> {
    // `close` waits for open connections, and a stalled answer would hold its own open, so the
    // next line cuts them.
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headers, method } = request;
    const { pathname, searchParams } = new URL(request.url ?? "", "http://service");
    // "/customs/queryImporterSkill" gives "customs" and one step; the skipped first part is the
    // empty text before the slash.
    const [, serviceName, ...steps] = pathname.split("/");
    const service = SERVICES[serviceName as keyof typeof SERVICES];
    if (!service?.paths.includes(`${method} /${steps.join("/")}`)) throw new Error("Unknown path or method");
    // Compared exactly, so an added charset is refused, and GET requests need the header too.
    if (headers["content-type"] !== service.type) throw new Error("Wrong type of body");
    if (CREDENTIAL_HEADERS.some((name) => name !== service.header && name in headers))
      throw new Error("Wrong credential header");
    const body = await text(request);
    // False for a JSON body, which is parsed below; if that throws, the request is refused without
    // being recorded.
    const fields = method === "GET" ? searchParams : service.type === FORM && new URLSearchParams(body);
    this.requests.push({
      name: steps.at(-1) ?? "",
      input: fields ? Object.fromEntries(fields) : JSON.parse(body),
    });

    const credential = headers[service.header];
    // The key stands bare in the other two headers.
    const isKnown = credential === (service.header === "authorization" ? `Bearer ${SKILL_KEY}` : SKILL_KEY);
    // A wrong key gets its 401 without using up an answer, and isn't noted as a refusal.
    const answer = isKnown ? this.#answers.shift() : { status: 401, body: `Unknown key ${credential}` };
    // Thrown before the head is written, so the caller can still be sent a 400.
    if (!answer) throw new Error("The test has no answer for this request");
    response.writeHead(answer.status ?? 200);
    const bytes = Buffer.from(typeof answer.body === "string" ? answer.body : JSON.stringify(answer.body));
    // Each piece is written in a turn of its own, so that the caller meets a body in parts: 100
    // bytes go out as 37, 37 and 26.
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      response.write(bytes.subarray(start, start + PIECE_BYTES));
      await nextTurn();
    }
    // A stalled answer has sent its head and whole body, but stays open until the caller leaves or
    // `stop` cuts it.
    if (!answer.stalls) response.end();
  }
}
