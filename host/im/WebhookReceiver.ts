import { randomBytes } from "node:crypto";
import { lookup } from "node:dns/promises";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { isIPv4 } from "node:net";
import { join } from "node:path";
import type { NetworkPlatform, WebhookReceiverAddress } from "../../shared/api/im.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { percentDecoded } from "../../shared/percentDecoded.ts";
import { createServer } from "../api/nodeHttp.ts";
import { createTokenCheck } from "../api/requestChecks.ts";
import { log } from "../log.ts";
import { readBody } from "../network/readBody.ts";
import type { SecretStore } from "../secrets/SecretStore.ts";
import { readJsonFile } from "../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../storage/jsonFileWriters.ts";
import type { InboundMessages } from "./InboundMessages.ts";

const TOKEN_SECRET = "im:webhook:token";
const MAX_BODY_BYTES = 2 ** 20;
const LOOPBACK = "127.0.0.1";
const ALL_ADDRESSES = "0.0.0.0";

interface ReceiverOptions {
  dataDirectory: string;
  secrets: SecretStore;
  messages: InboundMessages;
}

/** An error that answers the post with this HTTP status. */
class Refusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/**
 * Receives the messages that chat platforms post to this computer. Whoever can post here commands the agent. So the
 * addresses that platforms are given contain a secret, and posts from web pages are refused.
 */
export class WebhookReceiver {
  readonly #secrets: SecretStore;
  readonly #messages: InboundMessages;
  readonly #portFile: string;
  #server: Server | undefined;
  #networkPlatforms: NetworkPlatform[] = [];
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor({ dataDirectory, secrets, messages }: ReceiverOptions) {
    this.#secrets = secrets;
    this.#messages = messages;
    this.#portFile = join(dataDirectory, "webhook-receiver.json");
  }

  /**
   * Begins to listen: in the whole network if one of the platforms posts from outside, otherwise on this computer
   * alone. A later call can change that.
   */
  open(networkPlatforms = this.#networkPlatforms): Promise<WebhookReceiverAddress> {
    return this.#inTurn(async () => {
      this.#networkPlatforms = networkPlatforms;
      const address = networkPlatforms.length > 0 ? ALL_ADDRESSES : LOOPBACK;
      const current = this.#server && addressOf(this.#server);
      const isOpen = current?.address === address;
      const { port } = isOpen ? current : await this.#listen(address, current?.port);
      return { port, token: this.#token() };
    });
  }

  close(): Promise<void> {
    return this.#inTurn(() => this.#close());
  }

  #inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = this.#lastChange.then(change);
    this.#lastChange = result.catch(() => {});
    return result;
  }

  /** Uses the same port at every start, since platforms have been told of it. */
  async #listen(address: string, currentPort: number | undefined): Promise<AddressInfo> {
    await this.#close();
    const stored = await readJsonFile(this.#portFile).catch(() => undefined);
    const storedPort = isRecord(stored) && Number.isInteger(stored.port) ? Number(stored.port) : 0;
    const port = currentPort ?? storedPort;
    const server = await listenOn(address, port, this.#receive).catch((error) => {
      if (port === 0) throw error;
      // Another program has the port, so any free one is used for now. The next start tries the old port again.
      log("im", `Webhook port ${port} is taken:`, error);
      return listenOn(address, 0, this.#receive);
    });
    this.#server = server;
    if (!storedPort) await new AtomicJsonFileWriter(this.#portFile).write({ port: addressOf(server).port });
    return addressOf(server);
  }

  async #close(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    const closed = new Promise((resolve) => server.close(resolve));
    server.closeAllConnections();
    await closed;
  }

  #token(): string {
    const stored = this.#secrets.get(TOKEN_SECRET);
    if (stored) return stored;
    // While the keyring is locked, the token can't be read. A new one would make all addresses invalid that platforms
    // have been given.
    if (this.#secrets.failedKeys().includes(TOKEN_SECRET)) {
      throw new Refusal(503, "The webhook token can't be read yet");
    }
    const token = randomBytes(24).toString("base64url");
    this.#secrets.set(TOKEN_SECRET, token);
    return token;
  }

  readonly #receive = (request: IncomingMessage, response: ServerResponse): void => {
    this.#take(request)
      .catch((error) => {
        const { status, message } = error instanceof Refusal ? error : new Refusal(500, "Internal error");
        if (status === 500) log("im", "A webhook post failed:", error);
        response.statusCode = status;
        // The connection is closed, because the rest of a refused body is not read.
        if (!request.complete) response.setHeader("Connection", "close");
        return { error: message };
      })
      .then((answer) => response.setHeader("Content-Type", "application/json").end(JSON.stringify(answer)));
  };

  async #take(request: IncomingMessage): Promise<object> {
    const url = URL.parse(request.url ?? "/", "http://localhost");
    if (!url) throw new Refusal(400, "The address can't be read");
    if (request.method !== "POST") throw new Refusal(405, "Only POST is answered");
    if (request.headers.origin !== undefined) throw new Refusal(403, "Web pages may not post here");
    const platform = await this.#senderOf(request.socket, url);
    const payload = await readJson(request);
    if (platform === "slack" && payload.type === "url_verification") return { challenge: payload.challenge };
    this.#messages.deliver({ platform, payload });
    return { ok: true };
  }

  /** The platform that a post comes from. Fails for everyone who may not post. */
  async #senderOf(socket: Socket, { pathname, searchParams: query }: URL): Promise<string> {
    const named = /^\/im\/([^/]+)\/webhook\/?$/.exec(pathname)?.[1];
    const platform = named ? percentDecoded(named) : (query.get("platform") ?? "");
    const isFromHere = isOwnAddress(socket);
    const mayPost = isFromHere || this.#networkPlatforms.some((known) => known.platform === platform);
    if (platform && mayPost && createTokenCheck(this.#token())(query.get("token"))) return platform;
    for (const { platform: known, senderHost } of this.#networkPlatforms) {
      if (senderHost && (!platform || platform === known) && (await isAddressOf(socket, senderHost)))
        return known;
    }
    throw new Refusal(403, "The address lacks its token");
  }
}

function addressOf(server: Server): AddressInfo {
  return server.address() as AddressInfo;
}

function listenOn(
  host: string,
  port: number,
  receive: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer(receive);
    server.once("error", reject);
    server.listen({ host, port, exclusive: true }, () => resolve(server));
  });
}

async function readJson(request: IncomingMessage): Promise<Record<string, unknown>> {
  const body = await readBody({ body: request }, MAX_BODY_BYTES).catch(() => {
    throw new Refusal(413, "The body is larger than 1 MB");
  });
  try {
    const value: unknown = JSON.parse(body.toString("utf8"));
    if (isRecord(value)) return value;
  } catch {}
  throw new Refusal(400, "The body is no JSON object");
}

/** Whether the connection comes from this computer: then both its ends have the same address. */
function isOwnAddress({ remoteAddress, localAddress }: Socket): boolean {
  return remoteAddress === localAddress;
}

async function isAddressOf(socket: Socket, host: string): Promise<boolean> {
  const addresses = await lookup(host, { all: true }).catch(() => []);
  return addresses.some(
    ({ address }) =>
      address === socket.remoteAddress ||
      (isOwnAddress(socket) && isIPv4(address) && address.startsWith("127.")),
  );
}
