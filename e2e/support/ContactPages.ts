import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";

/** Company sites: each page names the address for which it is asked. */
export class ContactPages {
  readonly #server: Server;

  private constructor(server: Server) {
    this.#server = server;
  }

  static async start(): Promise<ContactPages> {
    const server = createServer(({ url = "" }, answer) => answer.end(`Write to ${url.slice(1)}`));
    await once(server.listen(0, "127.0.0.1"), "listening");
    return new ContactPages(server);
  }

  urlOf(address: string): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/${address}`;
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }
}
