import type { IncomingMessage, RequestListener, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { createServer } from "./nodeHttp.ts";

/** Longer than browsers keep an idle connection: one that we close just as they use it again loses their request. */
const KEEP_ALIVE_MS = 10 * 60_000;

/**
 * The API's port, taken before anything else of the program starts: two copies started at the same moment
 * cannot both get it. Requests that arrive before the API is ready wait for it.
 */
export class LocalPort {
  readonly server: Server;
  #listener: RequestListener | undefined;
  #waiting: [IncomingMessage, ServerResponse][] = [];

  /** A browser tries this address first for names below "localhost": whoever listened there would get the token. */
  readonly #secondServer: Server;

  private constructor() {
    const open = () =>
      createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => {
        if (this.#listener) this.#listener(request, response);
        else this.#waiting.push([request, response]);
      });
    this.server = open();
    this.#secondServer = open();
  }

  /** Fails with the code "EADDRINUSE" when another program has the port, on either loopback address. */
  static async take(port: number, host: string): Promise<LocalPort> {
    const local = new LocalPort();
    await listen(local.server, port, host);
    try {
      await listen(local.#secondServer, local.number, "::1");
    } catch (error) {
      // Any other failure says that this computer has no such address.
      if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") return local;
      await local.release();
      if (port === 0) return LocalPort.take(port, host);
      throw error;
    }
    return local;
  }

  get number(): number {
    return (this.server.address() as AddressInfo).port;
  }

  serve(listener: RequestListener): void {
    this.#listener = listener;
    for (const [request, response] of this.#waiting.splice(0)) listener(request, response);
  }

  async release(): Promise<void> {
    await Promise.all([this.server, this.#secondServer].map(close));
  }
}

function listen(server: Server, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    // Exclusive: a port that a worker of another program shares is taken as well.
    server.listen({ port, host, exclusive: true }, resolve);
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
