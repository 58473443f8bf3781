import { randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { basename } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { WebSocket, WebSocketServer } from "ws";
import type { Views } from "../../../../desktop/views/View.ts";
import { once } from "../../../../shared/once.ts";
import { LocalPort } from "../../../api/LocalPort.ts";
import { createTokenCheck } from "../../../api/requestChecks.ts";

/**
 * Where the outside program reaches the browser of the tabs, which holds the user's logins. Every account of the
 * computer can connect to a port, so the address has a secret in it.
 */
export class BrowserRelay {
  readonly #views: () => Promise<Views>;
  readonly #apiPort: LocalPort | undefined;
  #ownPort: LocalPort | undefined;
  #server: WebSocketServer | undefined;
  /** The names that pages give to their downloads, by the folder into which the program has each saved. */
  readonly #fileNames = new Map<string, string>();

  constructor(views: () => Promise<Views>, apiPort: LocalPort | undefined) {
    this.#views = views;
    this.#apiPort = apiPort;
  }

  async startBrowser(): Promise<void> {
    await (await this.#views()).start();
  }

  /** Gives the address. */
  readonly open = once(async () => {
    const { WebSocketServer } = await import("ws");
    const port = this.#apiPort ?? (await LocalPort.take(0, "127.0.0.1"));
    if (port !== this.#apiPort) this.#ownPort = port;
    const path = `/browser/${randomBytes(32).toString("base64url")}`;
    const isPath = createTokenCheck(path);
    this.#server = new WebSocketServer({
      server: port.server,
      verifyClient: ({ req }: { req: IncomingMessage }) => isPath(req.url),
    });
    this.#server.on("connection", (client) => this.#connect(client));
    return `ws://127.0.0.1:${port.number}${path}`;
  });

  async #connect(client: WebSocket): Promise<void> {
    // Messages that come before the browser is connected must not be lost.
    client.pause();
    // Without a listener, a message that is none would end the program.
    client.on("error", () => client.terminate());
    try {
      let folder = "";
      const relay = await (await this.#views()).relay((message) => {
        const download = paramsOf<Protocol.Browser.DownloadWillBeginEvent>("downloadWillBegin", message);
        if (download) this.#fileNames.set(folder, download.suggestedFilename);
        client.send(message);
      });
      client.on("message", (data) => {
        const message = String(data);
        const place = paramsOf<Protocol.Browser.SetDownloadBehaviorRequest>("setDownloadBehavior", message);
        folder = basename(place?.downloadPath ?? folder);
        relay.receive(message);
      });
      client.on("close", () => relay.close());
      void relay.ended.then(() => client.terminate());
      client.resume();
    } catch {
      client.terminate();
    }
  }

  /** The name that the page gave to the download in this folder. */
  takeFileName(folder: string): string | undefined {
    const name = this.#fileNames.get(basename(folder));
    this.#fileNames.delete(basename(folder));
    return name;
  }

  async close(): Promise<void> {
    for (const client of this.#server?.clients ?? []) client.terminate();
    await this.#ownPort?.release();
  }
}

/** The parameters of a message with this method; nothing for others, which are not parsed since most are long. */
function paramsOf<Params>(name: string, message: string): Params | undefined {
  if (!message.includes(`"Browser.${name}"`)) return undefined;
  const { method, params } = JSON.parse(message);
  return method === `Browser.${name}` ? params : undefined;
}
