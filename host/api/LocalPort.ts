import type { IncomingMessage, RequestListener, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { createServer } from "./nodeHttp.ts";

/**
 * Longer than browsers keep an idle connection. If the server closed it first, a request that the browser sends at that
 * very moment would be lost.
 */
const KEEP_ALIVE_MS = 10 * 60_000;

/**
 * The API's port. It is taken before anything else of the program starts, so that of two copies started at the same
 * moment only one goes on. Requests that arrive before the API is ready wait here.
 */
export class LocalPort {
  readonly server: Server;
  #listener: RequestListener | undefined;
  #waiting: [IncomingMessage, ServerResponse][] = [];

  /**
   * Listens on "::1". Browsers try that address first for names below "localhost", so another program listening there
   * would get the API's token.
   */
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
      // Any other failure means that this computer has no "::1", and nobody else can listen there either.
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
    // Without `exclusive`, a worker of a Node.js cluster would share a port that another worker has, and not fail.
    server.listen({ port, host, exclusive: true }, resolve);
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
