import type { RankedSearchResult, SearchEngineId, SearchScene } from "../../../shared/webSearch.ts";
import { canonicalizeSearchUrl, domainOf } from "./searchAddresses.ts";

/** A result as it stands on one search engine's page. */
export interface SearchCandidate {
  title: string;
  url: string;
  snippet: string;
  publishedDate?: string;
  engine: SearchEngineId;
  /** The result's place on the page, from 1. Advertisements are counted as well. */
  engineRank: number;
  sponsored: boolean;
}

interface QueryProfile {
  phrase: string;
  tokens: string[];
}

const MAX_PER_SITE = 2;
/**
 * Engines cut long titles off. Two results count as the same one if a cut title of at least this many letters begins
 * the other title.
 */
const SHORTEST_CUT_TITLE = 16;

const TECHNICAL_SITE =
  /developer|docs?\.|github|gitlab|bitbucket|gitee|npmjs|pypi|crates\.io|nuget|readthedocs|gitbook/i;
const COMPANY_PAGE = /\/(about|company|contact|products?|solutions?)([/?#]|$)/i;
const LISTING_PAGE = /\/(search|tag|category|author)([/?#]|$)/i;
const TRACKED_LINK = /[?&](utm_|ref=|source=)/i;

/** Merges the engines' results, and puts the best first. */
export function rankSearchResults(
  query: string,
  candidates: readonly SearchCandidate[],
  count: number,
  scene: SearchScene,
): RankedSearchResult[] {
  const groups = Map.groupBy(
    candidates.filter(({ sponsored }) => !sponsored),
    ({ url }) => canonicalizeSearchUrl(url),
  );
  const profile = createQueryProfile(query);
  const results = [...groups].flatMap(([url, group]): RankedSearchResult[] => {
    const best = group.toSorted((a, b) => a.engineRank - b.engineRank)[0];
    const title = cleanText(best?.title ?? "");
    if (!url || !best || title === "") return [];
    const engines = [...new Set(group.map(({ engine }) => engine))];
    const { publishedDate } = best;
    return [
      {
        title,
        url,
        snippet: cleanText(best.snippet),
        source: domainOf(url),
        ...(publishedDate && { publishedDate }),
        engines,
        score: score(profile, best, engines.length, url, scene),
      },
    ];
  });
  results.sort((a, b) => b.score - a.score || a.title.localeCompare(b.title));
  return pick(results, count);
}

function pick(results: RankedSearchResult[], count: number): RankedSearchResult[] {
  const picked: RankedSearchResult[] = [];
  for (const result of results) {
    if (picked.length >= count) break;
    const fromSite = picked.filter(({ source }) => source === result.source).length;
    if (fromSite >= MAX_PER_SITE || picked.some(({ title }) => nearDuplicateTitle(title, result.title)))
      continue;
    picked.push(result);
  }
  return picked;
}

function score(
  { phrase, tokens }: QueryProfile,
  candidate: SearchCandidate,
  engines: number,
  url: string,
  scene: SearchScene,
): number {
  const title = normalizeForMatch(candidate.title);
  const text = `${title} ${normalizeForMatch(candidate.snippet)}`;
  const holding = (place: string) => tokens.filter((token) => place.includes(token)).length;
  return (
    100 -
    2 * Math.min(candidate.engineRank, 20) +
    (phrase !== "" && title.includes(phrase) ? 35 : 0) +
    10 * holding(title) +
    3 * holding(text) +
    14 * (engines - 1) +
    (url.startsWith("https://") ? 2 : 0) +
    (scene === "technical" && TECHNICAL_SITE.test(url) ? 18 : 0) +
    (scene === "company" && COMPANY_PAGE.test(url) ? 8 : 0) -
    (LISTING_PAGE.test(url) ? 8 : 0) -
    (TRACKED_LINK.test(candidate.url) ? 2 : 0)
  );
}

/** Splits the query into words. Chinese has no blanks, so each pair of neighbouring characters counts as one. */
export function createQueryProfile(query: string): QueryProfile {
  const phrase = normalizeForMatch(query);
  const words = phrase.match(/[a-z\d][a-z\d._-]+/g) ?? [];
  const pairs = (phrase.match(/[\u3400-\u9fff]{2,}/g) ?? []).flatMap((run) =>
    Array.from({ length: run.length - 1 }, (_, start) => run.slice(start, start + 2)),
  );
  return { phrase, tokens: [...new Set([...words, ...pairs])] };
}

function normalizeForMatch(text: string): string {
  return cleanText(text.normalize("NFKC").toLowerCase());
}

function cleanText(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

function nearDuplicateTitle(one: string, other: string): boolean {
  const [a, b] = [one, other].map((title) => ({
    letters: normalizeForMatch(title).replace(/[^\p{L}\p{N}]/gu, ""),
    isCut: /(…|\.\.\.)$/.test(title),
  })) as [{ letters: string; isCut: boolean }, { letters: string; isCut: boolean }];
  if (a.letters === b.letters) return true;
  const begins = (cut: typeof a, whole: typeof a) =>
    cut.isCut && cut.letters.length >= SHORTEST_CUT_TITLE && whole.letters.startsWith(cut.letters);
  return begins(a, b) || begins(b, a);
}
