import type { WikiPage, WikiSearchHit } from "../../../shared/knowledge/wiki.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { linesOf } from "../common/markdown.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { compareChinese, distinct, firstCharacters, wordsOfOtherScripts } from "../common/text.ts";
import { PostingLists } from "./PostingLists.ts";
import { buildInbound, linkTargetsOf, withLinksAsText } from "./wikiLinks.ts";

const K1 = 1.2;
const B = 0.75;
const TITLE_BONUS = 2.5;
/** What a word counts that only begins with the one that is asked for, or holds it further on. */
const BEGINNING_SHARE = 0.5;
const INSIDE_SHARE = 0.2;
const MOST_HITS = 50;
const SNIPPETS = 3;
const SNIPPET_LENGTH = 240;
/** A price list may have a hundred thousand that hold some term. */
const MOST_LINES_COMPARED = 2000;
const PART_LENGTH = 20_000;
/** Where a text comes from, which a hit tells by itself. */
const ORIGIN = /^> *(Original|Imported|Source|Collected|Published|来源)[:：]/i;

/**
 * Latin words, words of other scripts, then each run of Chinese characters with its overlapping pairs: no
 * dictionary is needed.
 */
export function tokenize(value: string): string[] {
  const text = value.normalize("NFKC").toLowerCase();
  const tokens: string[] = [];
  for (const run of text.match(/[a-z0-9_./-]{2,}/g) ?? []) {
    const token = withoutFullStops(run);
    tokens.push(token);
    if (JOINT.test(token)) tokens.push(...wordsWithin(token));
  }
  tokens.push(...wordsOfOtherScripts(text));
  for (const run of text.match(/[\u3400-\u9fff]{2,}/g) ?? []) {
    tokens.push(run);
    for (let start = 0; start + 1 < run.length; start++) tokens.push(run.slice(start, start + 2));
  }
  return tokens;
}

/** Parts the words of "fob/cif" and "mueller-leuchten.example", but not the figures of "3.85". */
const JOINT = /[_/-]+|\.(?!\d)|(?<!\d)\./;

/** Whoever looks for one of the words must find the page too. */
function wordsWithin(token: string): string[] {
  return token.split(JOINT).filter((word) => word.length >= 2 && word !== token);
}

/** A stop belongs to "v1.2" and "example.com", but not to the word that ends a sentence. */
function withoutFullStops(token: string): string {
  let end = token.length;
  while (token[end - 1] === ".") end--;
  return end >= 2 ? token.slice(0, end) : token;
}

export function searchableText({ title, summary, tags, content }: WikiPage): string {
  return [title, summary, ...tags, content].join("\n");
}

/** The text of a price list has millions of characters. No token goes over the end of a line. */
function* partsOf(text: string): Generator<string> {
  for (let start = 0; start < text.length; ) {
    const lineEnd = text.indexOf("\n", start + PART_LENGTH);
    const end = lineEnd < 0 ? text.length : lineEnd;
    yield text.slice(start, end);
    start = end;
  }
}

/** The words of a query that may be parts of longer ones. Figures are not: "200" means another amount than "1200". */
function partialWords(query: string): string[] {
  const words = query.match(/[[\p{L}\p{M}\p{N}_.\/\-]--[\u3400-\u9fff]]{3,}/gv) ?? [];
  const letters = words.filter((word) => /\p{L}/u.test(word));
  return distinct(letters.map(withoutFullStops));
}

/** Whoever asks for "cartons" means "carton" too. */
export function stemOf(word: string): string {
  return word.replace(/(?<=[a-z]{3})s$/, "");
}

/** As they are written: the index has no tokens for "灯", "C&A" and "3%". Each costs a look through all texts. */
function plainWords(query: string): string[] {
  const words = query.match(/[\u3400-\u9fff]+|[\p{L}\p{N}][^\s\u3400-\u9fff]*[\p{L}\p{N}%+]/gu) ?? [];
  return distinct(words).slice(0, 4);
}

interface IndexedPage {
  page: WikiPage;
  lowerTitle: string;
  /** In tokens. */
  length: number;
}

interface Ranked {
  page: WikiPage;
  score: number;
}

/** Ranks pages by BM25 with a bonus for the title. It lives in memory, and takes in only the pages that changed. */
export class WikiSearchIndex {
  /** Nobody searches an index that is half brought up to date. */
  readonly #queue = new SerialQueue();
  #snapshot: readonly WikiPage[] = [];
  /** A page that is gone leaves its slot empty; the postings that name the slot are passed over. */
  #slots: (IndexedPage | undefined)[] = [];
  #postings = new PostingLists();
  #totalLength = 0;
  #inbound = new Map<string, Set<string>>();

  search(pages: readonly WikiPage[], query: string, limit = 10): Promise<WikiSearchHit[]> {
    return this.#queue.run(async () => {
      if (pages !== this.#snapshot) await this.#follow(pages);
      const asked = query.normalize("NFKC").toLowerCase();
      const tokens = tokenize(asked);
      const parts = partialWords(asked);
      const plain = plainWords(asked);
      const scores = new Float64Array(this.#slots.length);
      for (const token of tokens) this.#scoreToken(scores, token);
      for (const part of parts) this.#scoreParts(scores, part);
      await this.#scorePlain(
        scores,
        plain.filter((word) => tokenize(word).length === 0),
      );
      if (!scores.some(Boolean)) await this.#scorePlain(scores, plain);
      const terms = distinct([...tokens, ...parts.map(stemOf), ...plain]);
      const best = this.#best(scores, Math.max(1, Math.min(Math.floor(limit), MOST_HITS)));
      return best.map(({ page, score }) => ({
        path: page.path,
        title: page.title,
        type: page.type,
        summary: page.summary,
        updated: page.updated,
        score: Math.round(score * 10_000) / 10_000,
        snippets: snippets(page, terms),
        inbound: [...(this.#inbound.get(page.title) ?? [])],
        outbound: linkTargetsOf(page),
      }));
    });
  }

  async #follow(pages: readonly WikiPage[]): Promise<void> {
    if (this.#slots.length === 0 || this.#slots.length > 2 * pages.length) {
      this.#slots = [];
      this.#postings = new PostingLists(pages.reduce((sum, { content }) => sum + content.length, 0));
      this.#totalLength = 0;
    }
    const missing = new Set(pages);
    for (const [slot, indexed] of this.#slots.entries()) {
      if (!indexed || missing.delete(indexed.page)) continue;
      this.#slots[slot] = undefined;
      this.#totalLength -= indexed.length;
    }
    const slices = new TimeSlices();
    for (const page of missing) {
      await this.#add(page, slices);
      // Found now, in slices; they are remembered for the map below.
      linkTargetsOf(page);
      if (slices.isOver) await slices.next();
    }
    this.#inbound = buildInbound(pages);
    this.#snapshot = pages;
  }

  async #add(page: WikiPage, slices: TimeSlices): Promise<void> {
    const indexed = { page, lowerTitle: page.title.toLowerCase(), length: 0 };
    const slot = this.#slots.push(indexed) - 1;
    const start = this.#postings.end;
    for (const part of partsOf(searchableText(page))) {
      const tokens = tokenize(part);
      indexed.length += tokens.length;
      this.#postings.addPage(slot, tokens, start);
      if (slices.isOver) await slices.next();
    }
    this.#totalLength += indexed.length;
  }

  /** A token that the query repeats counts each time. */
  #scoreToken(scores: Float64Array, token: string): void {
    this.#addScores(scores, token, this.#count([token]));
  }

  /** Only pages without the very word: the others have their score, and may be enough. */
  #scoreParts(scores: Float64Array, word: string): void {
    const scored = this.#count([word]);
    if (holdersIn(scored) >= MOST_HITS) return;
    const stem = stemOf(word);
    const { beginning, inside } = this.#postings.wordsWith(stem);
    for (const [words, share] of [
      [beginning, BEGINNING_SHARE],
      [inside, INSIDE_SHARE],
    ] as const) {
      const counts = this.#count(words);
      for (let slot = 0; slot < counts.length; slot++) {
        if (scored[slot] !== 0) counts[slot] = 0;
        else scored[slot] = counts[slot] as number;
      }
      this.#addScores(scores, stem, counts, share);
    }
  }

  async #scorePlain(scores: Float64Array, words: string[]): Promise<void> {
    if (words.length === 0) return;
    const counts = words.map(() => new Uint32Array(this.#slots.length));
    const slices = new TimeSlices();
    for (const [slot, indexed] of this.#slots.entries()) {
      if (!indexed) continue;
      const text = searchableText(indexed.page).toLowerCase();
      for (const [place, word] of words.entries()) {
        (counts[place] as Uint32Array)[slot] = text.split(word).length - 1;
      }
      if (slices.isOver) await slices.next();
    }
    for (const [place, word] of words.entries()) this.#addScores(scores, word, counts[place] as Uint32Array);
  }

  /** How often each slot's page holds one of the words. */
  #count(words: readonly string[]): Uint32Array {
    const counts = new Uint32Array(this.#slots.length);
    for (const word of words) {
      this.#postings.forEach(word, (slot, count) => {
        if (this.#slots[slot]) counts[slot] = (counts[slot] as number) + count;
      });
    }
    return counts;
  }

  #addScores(scores: Float64Array, term: string, counts: Uint32Array, share = 1): void {
    const pageCount = this.#snapshot.length;
    const averageLength = this.#totalLength / Math.max(1, pageCount);
    const holders = holdersIn(counts);
    const rarity = Math.log(1 + (pageCount - holders + 0.5) / (holders + 0.5));
    for (let slot = 0; slot < counts.length; slot++) {
      const count = counts[slot] as number;
      if (count === 0) continue;
      const { length, lowerTitle } = this.#slots[slot] as IndexedPage;
      const weight = (count * (K1 + 1)) / (count + K1 * (1 - B + (B * length) / averageLength));
      const bonus = holds(lowerTitle, term) ? TITLE_BONUS : 0;
      scores[slot] = (scores[slot] as number) + share * (rarity * weight + bonus);
    }
  }

  /** Keeps only the leaders in order: a common word is in thousands of pages. */
  #best(scores: Float64Array, count: number): Ranked[] {
    const best: Ranked[] = [];
    let lowest = Number.MIN_VALUE;
    for (let slot = 0; slot < scores.length; slot++) {
      const score = scores[slot] as number;
      if (score < lowest) continue;
      const { page } = this.#slots[slot] as IndexedPage;
      const isAhead = (other: Ranked) =>
        other.score > score || (other.score === score && compareChinese(other.page.title, page.title) <= 0);
      best.splice(best.findLastIndex(isAhead) + 1, 0, { page, score });
      if (best.length > count) best.pop();
      lowest = best[count - 1]?.score ?? lowest;
    }
    return best;
  }
}

/** "PL-20" is not spoken of by what is of 2026. */
function holds(text: string, term: string): boolean {
  return text.includes(term) && (!/^\d+$/.test(term) || text.split(/\D+/).includes(term));
}

function holdersIn(counts: Uint32Array): number {
  let holders = 0;
  for (let slot = 0; slot < counts.length; slot++) if (counts[slot] !== 0) holders++;
  return holders;
}

/**
 * The lines that hold the most terms, or the first lines of all when none holds one. Title and summary are told anyway.
 * Whoever asks for an article's price wants its row, and not all that stands above it about prices. Only the headings
 * above a line may say of which article, customer or year it speaks.
 */
function snippets({ title, summary, content }: WikiPage, terms: string[]): string[] {
  const opening: string[] = [];
  const matching: { headings: string[]; lines: string[]; rank: number }[] = [];
  let headings: string[] = [];
  for (const untrimmed of linesOf(content)) {
    const line = untrimmed.trim();
    if (line === "" || line === `# ${title}` || ORIGIN.test(line)) continue;
    const level = /^#{1,6}(?= )/.exec(line)?.[0];
    if (level) headings = [...headings.filter((heading) => !heading.startsWith(level)), line];
    const isInSection = headings.at(-1)?.startsWith("##");
    if (!isInSection && isSummary(line, summary)) continue;
    if (opening.length < SNIPPETS) opening.push(line);
    if (countHeld(line, terms) === 0) continue;
    const lines = level ? [] : [line];
    const held = countHeld([...headings, ...lines].join(" "), terms);
    // A heading repeats the question; the answer stands below it.
    const rank = level ? held / (terms.length + 1) : held;
    if (matching.push({ headings, lines, rank }) === MOST_LINES_COMPARED) break;
  }
  const best = matching.toSorted((one, other) => other.rank - one.rank).slice(0, SNIPPETS);
  const chosen = matching.filter((one) => best.includes(one));
  const told = chosen.flatMap(({ headings, lines }, place) => {
    const above = chosen[place - 1]?.headings ?? [];
    const change = headings.findIndex((heading, depth) => heading !== above[depth]);
    return change < 0 ? lines : [...headings.slice(change), ...lines];
  });
  return (told.length > 0 ? told : opening).map((line) => firstCharacters(line, SNIPPET_LENGTH));
}

/** It is most often the first line, in which links then stand as text. */
function isSummary(line: string, summary: string): boolean {
  return line.slice(0, 20) === summary.slice(0, 20) && withLinksAsText(line) === summary;
}

function countHeld(text: string, terms: string[]): number {
  const lower = text.toLowerCase();
  return terms.filter((term) => holds(lower, term)).length;
}
