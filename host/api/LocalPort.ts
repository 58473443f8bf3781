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

  private constructor() {
    this.server = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => {
      if (this.#listener) this.#listener(request, response);
      else this.#waiting.push([request, response]);
    });
  }

  /** Fails with the code "EADDRINUSE" when another program has the port. */
  static take(port: number, host: string): Promise<LocalPort> {
    const local = new LocalPort();
    return new Promise((resolve, reject) => {
      local.server.once("error", reject);
      // Exclusive: a port that a worker of another program shares is taken as well.
      local.server.listen({ port, host, exclusive: true }, () => resolve(local));
    });
  }

  get number(): number {
    return (this.server.address() as AddressInfo).port;
  }

  serve(listener: RequestListener): void {
    this.#listener = listener;
    for (const [request, response] of this.#waiting.splice(0)) listener(request, response);
  }

  async release(): Promise<void> {
    await new Promise<void>((resolve) => {
      this.server.close(() => resolve());
      this.server.closeAllConnections();
    });
  }
}
