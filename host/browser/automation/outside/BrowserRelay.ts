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
 * The address at which `agent-browser` drives the browser of the tabs. That browser holds the user's logins, and every
 * account of the computer can connect to a port, so the address contains a secret.
 */
export class BrowserRelay {
  readonly #views: () => Promise<Views>;
  readonly #apiPort: LocalPort | undefined;
  #ownPort: LocalPort | undefined;
  #server: WebSocketServer | undefined;
  /** File names that web pages have proposed for downloads, by the folder into which `agent-browser` saved each. */
  readonly #fileNames = new Map<string, string>();

  constructor(views: () => Promise<Views>, apiPort: LocalPort | undefined) {
    this.#views = views;
    this.#apiPort = apiPort;
  }

  async startBrowser(): Promise<void> {
    await (await this.#views()).start();
  }

  /** Begins to listen, and returns the address for `agent-browser`. */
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
    // Paused until the browser is connected, so that no earlier message is lost.
    client.pause();
    // Malformed data from the client raises "error", which would end the host if nothing listened to it.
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

  /** The file name that the web page proposed for the download in this folder. */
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

/** The parameters of a DevTools message with this method. Other messages are not parsed, since most are long. */
function paramsOf<Params>(name: string, message: string): Params | undefined {
  if (!message.includes(`"Browser.${name}"`)) return undefined;
  const { method, params } = JSON.parse(message);
  return method === `Browser.${name}` ? params : undefined;
}
