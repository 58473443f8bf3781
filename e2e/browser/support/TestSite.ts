import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/** A page that is all one colour, so that a picture of it tells which one it is. */
export const COLOURS = { red: "255,0,0", green: "0,255,0", blue: "0,0,255" };

/**
 * Web pages on loopback. "/red", "/green" and "/blue" are there from the start, also with any query; "/silent" is
 * never answered, "/loop" redirects to itself. A page tells the test something with `say(text)`.
 */
export class TestSite {
  readonly origin: string;
  /** Path and query of each request, but those for icons and `say`. */
  readonly requests: string[] = [];
  readonly said: string[] = [];
  readonly #server: Server;
  readonly #answers = new Map<string, (response: ServerResponse) => void>();

  private constructor(server: Server) {
    this.#server = server;
    this.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    for (const [name, colour] of Object.entries(COLOURS)) {
      this.page(`/${name}`, `<title>${name}</title><body style="background: rgb(${colour})">`);
    }
    this.serve("/silent", () => {});
    this.serve("/loop", (response) => response.writeHead(302, { Location: "/loop" }).end());
    server.on("request", ({ url = "/" }, response) => {
      const { pathname, searchParams } = new URL(url, this.origin);
      if (pathname === "/say") this.said.push(searchParams.get("text") ?? "");
      else if (pathname !== "/favicon.ico") this.requests.push(url);
      const answer = this.#answers.get(pathname);
      if (answer) answer(response);
      else response.writeHead(204).end();
    });
  }

  static async start(): Promise<TestSite> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new TestSite(server);
  }

  /** Gives its address. */
  serve(path: string, answer: (response: ServerResponse) => void): string {
    this.#answers.set(path, answer);
    return this.origin + path;
  }

  page(path: string, html: string): string {
    const say = "<script>const say = (text) => fetch('/say?' + new URLSearchParams({ text }))</script>";
    return this.serve(path, (response) => {
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" });
      response.end(`<!doctype html>${say}${html}`);
    });
  }

  /** A red page that is one link or button, whose attributes are given. */
  clickable(path: string, attributes: string): string {
    const style = `position: fixed; inset: 0; background: rgb(${COLOURS.red})`;
    return this.page(path, `<title>${path.slice(1)}</title><a style="${style}" ${attributes}></a>`);
  }

  timesAsked(path: string): number {
    return this.requests.filter((request) => request === path).length;
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }
}
