import { type Json, Refusal, type TokenCounts } from "./script.ts";

const MOST_MARKS = 4;
/** How many blocks the vendor looks at for what it has kept, from a mark back. */
const BLOCKS_SEEN = 20;
/** Tokens. Nothing shorter is kept. */
const LEAST_KEPT = 1024;

interface Mark {
  ttl?: "5m" | "1h";
}

/** What Claude's vendor keeps of the requests that it gets, and for how long. */
export class PromptCache {
  /** Moved by the test. */
  minutes = 0;
  /** Of all requests together. */
  readonly counts = { input: 0, cacheRead: 0, cacheWrite: 0 };
  /** When each beginning of a request is given up. */
  readonly #kept = new Map<string, number>();

  count(body: Json): Omit<TokenCounts, "output"> {
    const messages = body.messages as { role: string; content: Json[] }[];
    const said = messages.flatMap(({ role, content }) => content.map((block) => ({ role, ...block })));
    const blocks = [body.tools, body.system, said].flatMap((part) => (part ?? []) as Json[]);
    let beginning = "";
    const beginnings = blocks.map(({ cache_control, ...block }) => {
      beginning += JSON.stringify(block);
      return beginning;
    });
    const marks = blocks.flatMap(({ cache_control: mark }, position) =>
      mark ? [{ position, minutes: (mark as Mark).ttl === "1h" ? 60 : 5 }] : [],
    );
    if (marks.length > MOST_MARKS) throw new Refusal(`A maximum of ${MOST_MARKS} blocks with cache_control`);
    if (marks.some(({ minutes }, index) => minutes > (marks[index - 1]?.minutes ?? 60)))
      throw new Refusal("A ttl='1h' cache_control block must not come after a ttl='5m' cache_control block");

    const isKept = (text: string) => (this.#kept.get(text) ?? 0) > this.minutes;
    const found = marks.map(({ position }) =>
      beginnings.slice(Math.max(0, position + 1 - BLOCKS_SEEN), position + 1).findLast(isKept),
    );
    const cacheRead = Math.max(0, ...found.map(tokensOf));
    const marked = tokensOf(beginnings[marks.at(-1)?.position ?? -1]);
    const cacheWrite = Math.max(0, marked - cacheRead);
    for (const { position, minutes } of marks) {
      const text = beginnings[position] as string;
      if (tokensOf(text) >= LEAST_KEPT) this.#kept.set(text, this.minutes + minutes);
    }
    const counts = { input: tokensOf(beginning) - cacheRead - cacheWrite, cacheRead, cacheWrite };
    for (const name of ["input", "cacheRead", "cacheWrite"] as const) this.counts[name] += counts[name];
    return counts;
  }
}

const tokensOf = (text = "") => Math.round(text.length / 4);
