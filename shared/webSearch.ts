// A web search as the host does it for the agent, and for a page that asks for one.

/**
 * Stands before the search results in JSON, with which the agent's search tool begins its answer. The chat reads them
 * there.
 */
export const SEARCH_RESULTS_START = "<!--SEARCH_JSON:";
export const SEARCH_RESULTS_END = "-->";

/**
 * Numbers the pages that a turn's searches find, each once: "[3]" in the answer means the third, for the agent as for the
 * page.
 */
export class SourceNumbers {
  readonly #numbers = new Map<string, number>();

  /**
   * The number by which an answer cites the page at this address. The address must be written as a browser writes it,
   * or one page would get two numbers.
   */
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

/** Whatever is left out or "auto" is chosen to suit the query. */
export interface WebSearchRequest {
  query: string;
  /** How many results are wanted: 8 unless given, and at most 20. */
  count?: number;
  /** "bing" is an older name for "bing-global". */
  engine?: SearchEngineId | "auto" | "bing";
  scene?: SearchScene | "auto";
  region?: SearchRegion | "auto";
  mode?: SearchMode;
  freshness?: SearchFreshness;
  /** Stands in older calls in place of `scene`. */
  legacyScope?: "auto" | "web" | "tech" | "knowledge";
}

export interface SearchPlan {
  scene: SearchScene;
  region: SearchRegion;
  mode: SearchMode;
  /** The engines to ask, the preferred one first. */
  engines: SearchEngineId[];
  /** How many engines are asked at the same time. */
  parallelism: number;
  /** Tells the user why these engines were chosen. */
  reason: string;
}

export interface RankedSearchResult {
  title: string;
  url: string;
  snippet: string;
  /** The site's host name. */
  source?: string;
  publishedDate?: string;
  /** The engines that have found this page. */
  engines: SearchEngineId[];
  score: number;
}

export interface SearchFailure {
  provider: SearchEngineId;
  reason: string;
}

export interface SearchExecution {
  results: RankedSearchResult[];
  /** The engines that have found something; `failures` names those that have failed. Both are in the plan's order. */
  providers: SearchEngineId[];
  failures: SearchFailure[];
  plan: SearchPlan;
}
