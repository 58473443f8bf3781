/*
 * Ranks pages against a query held in memory and returns them as hits with snippets, or as one
 * text of excerpts. A query is normalized and split into terms, each page earns points for the
 * fields in which they occur, and pages with too few points drop out. Searches share a cached
 * reading of the pages, which lasts until it expires, fails or is dropped through `forgetPages`.
 */
import type { KnowledgeSearchHit } from "../../../shared/knowledge/records.ts";
import { compareChinese, distinct, wordsOfOtherScripts } from "../common/text.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";
import type { KnowledgeRepository } from "./KnowledgeRepository.ts";
import type { RepositoryPage } from "./pageMetadata.ts";

/** How long changes by other programs may go unseen. */
const CACHE_MS = 5 * 60_000;
const MOST_TERMS = 48;
const MOST_HITS = 50;
/**
 * One term found only in the body earns 2 points and is not enough; two such terms earn 4, and one
 * in the path earns 3.
 */
const FEWEST_POINTS = 3;
const SMALLEST_EXCERPT = 240;

type IndexedPage = RepositoryPage & { lower: string };

/** Finds pages by points for where the query and its pieces occur. */
export class RepositorySearch {
  readonly #repository: KnowledgeRepository;
  #cache: { pages: Promise<IndexedPage[]>; expiresAt: number } | undefined;

  constructor(repository: KnowledgeRepository) {
    this.#repository = repository;
  }

  forgetPages(): void {
    this.#cache = undefined;
  }

  /**
   * Equal scores are ordered by title. `most` is held between 1 and 50, so asking for 0 still
   * allows one hit.
   */
  async search(query: string, most = 20): Promise<KnowledgeSearchHit[]> {
    await this.#repository.initialize();
    const whole = query.normalize("NFKC").trim().toLowerCase();
    const terms = searchTerms(whole);
    if (terms.length === 0) return [];
    return (await this.#indexedPages())
      .map((page) => ({ page, score: pointsOf(page, whole, terms) }))
      .filter(({ score }) => score >= FEWEST_POINTS)
      .sort((left, right) => right.score - left.score || compareChinese(left.page.title, right.page.title))
      .slice(0, Math.max(1, Math.min(most, MOST_HITS)))
      .map(({ page, score }) => {
        const { path, title, summary, sources } = page;
        return { path, title, summary, snippet: snippetOf(page, terms), score, sources };
      });
  }

  /** The best pages as one text of about `budget` characters. */
  async relevant(query: string, budget = 5000): Promise<string> {
    const blocks: string[] = [];
    let room = budget;
    for (const { path, title } of await this.search(query, 3)) {
      // Only excerpts use up the room, not headings or paths. With 5000, pages of 3000 and 1900
      // characters leave 100, so a third is not begun; a budget below 240 gives an empty text.
      if (room < SMALLEST_EXCERPT) break;
      const content = (await this.#repository.readDocument(path)).content.trim();
      const excerpt = content.length > room ? `${content.slice(0, room)}…` : content;
      blocks.push(`### ${title}\n路径：${path}\n${excerpt}`);
      room -= excerpt.length;
    }
    return blocks.join("\n\n");
  }

  #indexedPages(): Promise<IndexedPage[]> {
    if (!this.#cache || Date.now() > this.#cache.expiresAt) {
      const pages = this.#repository
        .readPages()
        .then((all) => all.map((page) => ({ ...page, lower: page.content.toLowerCase() })));
      // A failed read is forgotten so that the next search tries again, while those already
      // waiting still get the error.
      pages.catch(() => this.forgetPages());
      // The promise itself is cached, so searches that arrive during the read share it.
      this.#cache = { pages, expiresAt: Date.now() + CACHE_MS };
    }
    return this.#cache.pages;
  }
}

/** Words, and every piece of two and of three Chinese characters. */
function searchTerms(query: string): string[] {
  // `知识库` gives 知识, 知识库 and 识库. At the last position the piece of three is cut to two, and
  // `distinct` removes the repeat.
  const pieces = (query.match(/[\u4e00-\u9fff]{2,}/g) ?? []).flatMap((run) =>
    [...run.slice(1)].flatMap((_, at) => [run.slice(at, at + 2), run.slice(at, at + 3)]),
  );
  const latinWords = query.match(/[a-z0-9_./-]{2,}/g) ?? [];
  // Words stand before the Chinese pieces, so a long query loses pieces first at the limit.
  return distinct([...latinWords, ...wordsOfOtherScripts(query), ...pieces]).slice(0, MOST_TERMS);
}

/**
 * A term counts once per field however often it occurs. For `redis`, a page with that word in
 * title, path and body but not in the summary gets 30 + 8 + 3 + 2 = 43.
 */
function pointsOf({ title, summary, path, lower }: IndexedPage, whole: string, terms: string[]): number {
  const termsIn = (text: string) => terms.filter((term) => text.includes(term)).length;
  const lowerTitle = title.toLowerCase();
  return (
    (lowerTitle.includes(whole) ? 30 : lower.includes(whole) ? 12 : 0) +
    8 * termsIn(lowerTitle) +
    5 * termsIn(summary.toLowerCase()) +
    3 * termsIn(path.toLowerCase()) +
    2 * termsIn(lower)
  );
}

function snippetOf({ content: page }: IndexedPage, terms: string[]): string {
  // The frontmatter is cut off so that the snippet shows prose, not metadata.
  const content = splitFrontmatter(page)?.body ?? page;
  const lower = content.toLowerCase();
  const positions = terms.map((term) => lower.indexOf(term)).filter((position) => position >= 0);
  // Starts 80 characters before the earliest term: a first hit at 200 gives the window 120 to 600.
  // If the body holds no term, it starts at the top.
  const start = positions.length > 0 ? Math.max(0, Math.min(...positions) - 80) : 0;
  const end = start + 480;
  // The window is wider than the 320 characters kept, because squeezing white space shortens it.
  const excerpt = content.slice(start, end).replace(/\s+/g, " ").slice(0, 320);
  return `${start > 0 ? "…" : ""}${excerpt}${end < content.length ? "…" : ""}`;
}
