import { localDay } from "../../../shared/localTime.ts";
import { makeSchema, text } from "../../loop/inputSchema.ts";
import { reachesNothing } from "../../loop/Reach.ts";
import { defineTool, type Tool, textResult } from "../../loop/Tool.ts";
import { newestFirst } from "./entries.ts";
import { MEMORY_TARGETS, type Memory } from "./Memory.ts";

const MOST_HITS = 200;
const MOST_ALIKE = 3;

export interface ConversationHit {
  title: string;
  timestamp: number;
  speaker: "user" | "assistant" | "visitor" | "somebody else";
  excerpt: string;
}

/** Messages of other conversations that hold all of the words, the newest first. */
export type SearchConversations = (
  words: string[],
  limit: number,
  signal: AbortSignal,
) => Promise<ConversationHit[]>;

const searchParameters = (description: string, usualLimit: number) =>
  makeSchema({ query: text(description), limit: { type: "integer", minimum: 1, default: usualLimit } }, [
    "query",
  ]);

export function memorySearchTool(memory: Memory): Tool {
  return defineTool({
    name: "memory_search",
    description:
      "Search long-term memory, also the entries and lessons that your instructions have no room for.",
    parameters: searchParameters("What to look for", 10),
    reach: reachesNothing,
    async execute(_callId, { query, limit }) {
      const terms = termsOf(query);
      if (terms.length === 0) throw new Error("query must hold a word");
      const hits = (await entriesWith(memory, terms))
        .slice(0, Math.min(limit, MOST_HITS))
        .map(({ target, last, content }) => `- (${last ? `${target}, ${last}` : target}) ${content}`);
      return textResult(hits.join("\n") || "Nothing in memory matches.");
    },
  });
}

/** Those that hold one of the terms, the most of them first. */
async function entriesWith(memory: Memory, terms: readonly string[]) {
  const documents = MEMORY_TARGETS.map(async (target) =>
    memory.shown(await memory.read(target)).map((entry) => {
      const text = entry.content.toLowerCase();
      return { ...entry, target, score: terms.filter((term) => text.includes(term)).length };
    }),
  );
  return newestFirst((await Promise.all(documents)).flat().filter(({ score }) => score > 0)).sort(
    (a, b) => b.score - a.score,
  );
}

/** Entries that share half of the words with this text, and may be out of date with it. */
export async function entriesLike(memory: Memory, content: string): Promise<string[]> {
  const wordsOf = (text: string) => termsOf(text).filter((term) => term.length > 1);
  const words = wordsOf(content);
  return (await entriesWith(memory, words))
    .filter(({ content, score }) => score * 2 >= Math.min(words.length, wordsOf(content).length))
    .slice(0, MOST_ALIKE)
    .map(({ target, content }) => `- (${target}) ${content}`);
}

/** `tellsNewest`: whoever asks for what visitors have wanted can't guess their words. */
export function sessionSearchTool(search: SearchConversations, tellsNewest: boolean): Tool {
  return defineTool({
    name: "session_search",
    description: "Search other conversations. Answers excerpts, the newest first.",
    parameters: searchParameters(
      'A few short words; a message must hold all. "visitor" finds all visitors of the digital human',
      5,
    ),
    reach: reachesNothing,
    async execute(_callId, { query, limit }, signal) {
      const words = query.split(/[\s，、；]+/).filter(Boolean);
      if (words.length === 0) throw new Error("query must hold a word");
      const most = Math.min(limit, MOST_HITS);
      const find = (words: string[]) => search(words, most, signal);
      const hits = await find(words);
      if (hits.length > 0) return textResult(written(hits, most));
      // Every message holds the empty word.
      const newest = tellsNewest ? await find([""]) : [];
      const others = newest.length > 0 ? ` The newest messages there:\n\n${written(newest, most)}` : "";
      return textResult(`No other conversation matches.${others}`);
    },
  });
}

function written(hits: ConversationHit[], most: number): string {
  const excerpts = hits.map(
    ({ title, timestamp, speaker, excerpt }) =>
      `${title} (${localDay(new Date(timestamp))}), ${speaker}:\n${excerpt}`,
  );
  const rest = hits.length < most ? [] : [`There may be older ones: ask with a limit above ${most}.`];
  return [...excerpts, ...rest].join("\n\n");
}

/** Words, and for Chinese, which marks none, every pair of neighbouring characters. */
function termsOf(query: string): string[] {
  const runs = query.toLowerCase().match(/\p{Script=Han}+|[[\p{L}\p{N}]--\p{Script=Han}]+/gv) ?? [];
  const terms = runs.flatMap((run) => {
    const characters = [...run];
    if (characters.length < 2 || !/\p{Script=Han}/u.test(run)) return run;
    return characters.slice(1).map((second, position) => characters[position] + second);
  });
  return [...new Set(terms)];
}
