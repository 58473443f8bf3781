import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export interface Found {
  title: string;
  url: string;
  snippet: string;
}

type Answer = (response: ServerResponse, results: Found[]) => void;
type Shape = (results: Found[]) => string;

const list =
  (draw: (result: Found) => string): Shape =>
  (results) =>
    results.map(draw).join("");
const bingLink = (url: string) =>
  `https://www.bing.com/ck/a?!&amp;p=1&amp;u=a1${Buffer.from(url).toString("base64url")}&amp;ntb=1`;

const google = list(
  ({ title, url, snippet }) =>
    `<div class="MjjYud"><div class="tF2Cxc"><a href="/url?q=${encodeURIComponent(url)}&amp;sa=U"><h3>${title}</h3></a>
     <div class="VwiC3b">${snippet}</div></div></div>`,
);
const bing: Shape = (results) =>
  `<ol id="b_results">${list(
    ({ title, url, snippet }) =>
      `<li class="b_algo"><h2><a href="${bingLink(url)}">${title}</a></h2><div class="b_caption"><p>${snippet}</p></div></li>`,
  )(results)}</ol>`;

/** Each engine's page, as much of its own shape as a reader of results goes by. */
const shapes: Record<string, Shape> = {
  "www.google.com/search": google,
  "www.bing.com/search": bing,
  "www.bing.com/news/search": list(
    ({ title, url, snippet }) =>
      `<div class="news-card"><a class="title" href="${url}">${title}</a><div class="snippet">${snippet}</div></div>`,
  ),
  "www.baidu.com/s": (results) =>
    `<div id="content_left">${list(
      ({ title, url, snippet }) =>
        `<div class="result c-container" mu="${url}"><h3><a href="http://www.baidu.com/link?url=x">${title}</a></h3><div class="c-abstract">${snippet}</div></div>`,
    )(results)}</div>`,
  // Drawn by the page's script, as the real one is.
  "duckduckgo.com/": (results) =>
    `<main></main><script>setTimeout(() => {
       for (const { title, url, snippet } of ${JSON.stringify(results)}) {
         document.querySelector("main").insertAdjacentHTML("beforeend",
           '<article data-testid="result"><h2><a data-testid="result-title-a" href="' + url + '">' + title +
           '</a></h2><div data-result="snippet">' + snippet + "</div></article>");
       }
     }, 200)</script>`,
  "search.brave.com/search": (results) =>
    `<div id="results">${list(
      ({ title, url, snippet }) =>
        `<div class="snippet" data-type="web"><a href="${url}"><div class="title">${title}</div></a><div class="snippet-description">${snippet}</div></div>`,
    )(results)}</div>`,
  "www.sogou.com/web": list(
    ({ title, url, snippet }) =>
      `<div class="vrwrap"><h3><a href="${url}">${title}</a></h3><p class="str-text-info">${snippet}</p></div>`,
  ),
  "www.so.com/s": list(
    ({ title, url, snippet }) =>
      `<li class="res-list" data-url="${url}"><h3><a href="/link?m=x">${title}</a></h3><p class="res-desc">${snippet}</p></li>`,
  ),
  "yandex.com/search/": list(
    ({ title, url, snippet }) =>
      `<li class="serp-item"><a class="OrganicTitle-Link" href="${url}"><h2 class="OrganicTitle">${title}</h2></a><span class="OrganicTextContentSpan">${snippet}</span></li>`,
  ),
  "search.naver.com/search.naver": list(
    ({ title, url, snippet }) =>
      `<div class="total_wrap"><a class="link_tit" href="${url}">${title}</a><div class="dsc_txt">${snippet}</div></div>`,
  ),
  "search.yahoo.co.jp/search": (results) =>
    `<div id="contents__wrap">${list(
      ({ title, url, snippet }) =>
        `<div class="sw-Card"><a href="${url}"><h3 class="sw-Card__title">${title}</h3></a><p class="sw-Card__summary">${snippet}</p></div>`,
    )(results)}</div>`,
};

/** The public search engines on loopback. A path that the real ones don't have is a missing page here too. */
export class SearchEngines {
  /** For `TAVOAGENT_VENDOR_HOSTS`. */
  readonly vendorHosts: string;
  /** The pages that were asked for, at the addresses that the browser shows. */
  readonly requests: string[] = [];
  results: Found[] = [];
  readonly #server: Server;
  readonly #answers = new Map<string, Answer>();

  private constructor(server: Server) {
    this.#server = server;
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const hosts = new Set(Object.keys(shapes).map((place) => place.split("/")[0]));
    this.vendorHosts = [...hosts].map((host) => `${host}=${origin}/${host}`).join(" ");
    server.on("request", (request, response) => this.#serve(request, response));
  }

  static async start(): Promise<SearchEngines> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new SearchEngines(server);
  }

  /** What an engine, named by host and path, does from now on in place of showing results. */
  instead(place: string, answer: Answer): void {
    this.#answers.set(place, answer);
  }

  /** Shows these results on that engine's page. */
  show(response: ServerResponse, place: string, results: Found[]): void {
    showPage(response, shapes[place]?.(results) ?? "");
  }

  reset(): void {
    this.#answers.clear();
    this.requests.length = 0;
  }

  #serve({ url = "" }: IncomingMessage, response: ServerResponse): void {
    const address = url.slice(1);
    const place = address.replace(/\?.*/, "");
    const answer = this.#answers.get(place);
    if (place in shapes) this.requests.push(`https://${address}`);
    if (answer) answer(response, this.results);
    else if (place in shapes) this.show(response, place, this.results);
    else response.writeHead(404).end();
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }
}

export function showPage(response: ServerResponse, html: string): void {
  response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" });
  response.end(`<!doctype html><title>Search</title>${html}`);
}
