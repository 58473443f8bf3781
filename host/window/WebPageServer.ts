import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { PageFiles } from "../../desktop/window/PageFiles.ts";
import { API_PREFIX } from "../../shared/api/route.ts";
import type { RuntimeConfiguration } from "../../shared/bridge.ts";
import { WEB_ENTRY } from "../../shared/pages.ts";
import { Signal } from "../../shared/Signal.ts";
import { createTokenCheck, type TokenCheck } from "../api/requestChecks.ts";

const HOST_NAME = "app.localhost";

/**
 * Serves the pages to an ordinary browser, in web mode. They have a host name to themselves, because the API's own
 * names also serve previewed HTML, which must never share an origin with the page that holds the token.
 */
export class WebPageServer {
  readonly origin: string;
  /** A browser tab has got in with the code of the entry address. */
  readonly entered = new Signal();
  readonly #pages: PageFiles;
  readonly #configuration: RuntimeConfiguration;
  #isCode: TokenCheck | undefined;

  constructor(port: number, pages: PageFiles, configuration: RuntimeConfiguration) {
    this.origin = `http://${HOST_NAME}:${port}`;
    this.#pages = pages;
    this.#configuration = configuration;
  }

  /**
   * Makes an address that lets a single browser tab in, once; earlier addresses stop working. Its code stands in the
   * fragment, which is part of no request and no log.
   */
  newEntryAddress(): string {
    const code = randomBytes(24).toString("base64url");
    this.#isCode = createTokenCheck(code);
    return `${this.origin}/#code=${code}`;
  }

  /** Answers every request to the pages' host name. Returns false for other names, which the API answers. */
  take(request: IncomingMessage, response: ServerResponse): boolean {
    if (request.headers.host?.replace(/:\d+$/, "").toLowerCase() !== HOST_NAME) return false;
    const [path = "/"] = (request.url ?? "/").split("?");
    if (request.method === "POST" && path === WEB_ENTRY.path) this.#tradeCode(request, response);
    else if (request.method !== "GET" || path.startsWith(`${API_PREFIX}/`)) response.writeHead(404).end();
    else void this.#sendPage(path, response);
    return true;
  }

  #tradeCode({ headers }: IncomingMessage, response: ServerResponse): void {
    if (!this.#isCode?.(headers[WEB_ENTRY.header])) {
      response.writeHead(401).end();
      return;
    }
    this.#isCode = undefined;
    this.entered.emit();
    response.writeHead(200, { "Content-Type": "application/json", "Cache-Control": "no-store" });
    response.end(JSON.stringify(this.#configuration));
  }

  async #sendPage(path: string, response: ServerResponse): Promise<void> {
    const file = (await this.#pages.get(path)) ?? (await this.#pages.get("/"));
    for (const { name, value } of file?.headers ?? []) response.setHeader(name, value);
    response.writeHead(file ? 200 : 404).end(file?.body, "base64");
  }
}
