import { readAnswer } from "./readAnswer.ts";

/** A public service that fetches a web page and returns its main text as Markdown. */
const READER_ADDRESS = "https://r.jina.ai";
const SHORTEST_ARTICLE_CHARS = 80;

/** Reads public web pages through a reader service that needs no key. */
export class PublicArticleReader {
  readonly #fetch: typeof fetch;
  readonly #timeoutMs: number;

  constructor(fetchFrom: typeof fetch, timeoutMs = 12_000) {
    this.#fetch = fetchFrom;
    this.#timeoutMs = timeoutMs;
  }

  async read({ href }: URL, signal: AbortSignal): Promise<string> {
    const answer = await this.#fetch(`${READER_ADDRESS}/${href}`, {
      headers: { Accept: "text/markdown", "X-Return-Format": "markdown" },
      signal: AbortSignal.any([signal, AbortSignal.timeout(this.#timeoutMs)]),
    });
    if (!answer.ok) throw new Error(`public reader returned ${answer.status}`);
    const article = (await readAnswer(answer)).text.trim();
    if (article.length < SHORTEST_ARTICLE_CHARS)
      throw new Error("public reader returned insufficient content");
    return article;
  }
}
