// A web search as the host does it for the agent, and for a page that asks for one.

/** Stands before the results as JSON, at the head of what the agent's tool answers. The chat reads them there. */
export const SEARCH_RESULTS_START = "<!--SEARCH_JSON:";
export const SEARCH_RESULTS_END = "-->";

/**
 * Numbers the pages that a turn's searches find, each once: "[3]" in the answer means the third, for the agent as for the
 * page.
 */
export class SourceNumbers {
  readonly #numbers = new Map<string, number>();

  /** For the address as a browser writes it. */
  of(address: string): number {
    const number = this.#numbers.get(address) ?? this.#numbers.size + 1;
    this.#numbers.set(address, number);
    return number;
  }
}

export const searchEngineIds = [
  "google",
  "google-news",
  "bing-global",
  "bing-cn",
  "bing-news",
  "baidu",
  "duckduckgo",
  "brave",
  "sogou",
  "so360",
  "yandex",
  "naver",
  "yahoo-jp",
] as const;
export type SearchEngineId = (typeof searchEngineIds)[number];

export const searchScenes = [
  "global",
  "china",
  "company",
  "technical",
  "news",
  "knowledge",
  "regional",
] as const;
export type SearchScene = (typeof searchScenes)[number];

export const searchRegions = ["global", "cn", "us", "jp", "kr", "ru"] as const;
export type SearchRegion = (typeof searchRegions)[number];

export const searchModes = ["fast", "balanced", "deep"] as const;
export type SearchMode = (typeof searchModes)[number];

export const searchFreshnesses = ["day", "week", "month"] as const;
export type SearchFreshness = (typeof searchFreshnesses)[number];

/** What is left out, or "auto", the query decides. */
export interface WebSearchRequest {
  query: string;
  /** 8 unless given, and at most 20. */
  count?: number;
  /** "bing" is an older name. */
  engine?: SearchEngineId | "auto" | "bing";
  scene?: SearchScene | "auto";
  region?: SearchRegion | "auto";
  mode?: SearchMode;
  freshness?: SearchFreshness;
  /** What older calls have in place of the scene. */
  legacyScope?: "auto" | "web" | "tech" | "knowledge";
}

export interface SearchPlan {
  scene: SearchScene;
  region: SearchRegion;
  mode: SearchMode;
  /** The preferred one first. */
  engines: SearchEngineId[];
  /** How many may load at the same time. */
  parallelism: number;
  /** For the reader. */
  reason: string;
}

export interface RankedSearchResult {
  title: string;
  url: string;
  snippet: string;
  /** The site's host name. */
  source?: string;
  publishedDate?: string;
  /** Those that have found it. */
  engines: SearchEngineId[];
  score: number;
}

export interface SearchFailure {
  provider: SearchEngineId;
  reason: string;
}

export interface SearchExecution {
  results: RankedSearchResult[];
  /** The engines that have found something, and below those that have failed, both in the plan's order. */
  providers: SearchEngineId[];
  failures: SearchFailure[];
  plan: SearchPlan;
}
