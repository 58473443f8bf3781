import { EndedError } from "../../../desktop/browser/DevToolsConnection.ts";
import { LoadError } from "../../../desktop/views/LoadError.ts";
import type { Views } from "../../../desktop/views/View.ts";
import type {
  SearchEngineId,
  SearchExecution,
  SearchPlan,
  WebSearchRequest,
} from "../../../shared/webSearch.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import { extractSearchResults } from "./extractSearchResults.ts";
import { loadSearchPage } from "./loadSearchPage.ts";
import { planSearch } from "./planSearch.ts";
import { rankSearchResults, type SearchCandidate } from "./rankSearchResults.ts";
import { searchEngine } from "./searchEngines.ts";
import {
  OffscreenBrowserSearchPageFactory,
  type SearchPageFactory,
  type SearchPresentation,
  VisibleBrowserSearchPageFactory,
} from "./searchPages.ts";

const DEFAULT_COUNT = 8;
const MAX_COUNT = 20;
const SEARCH_CACHE_TTL_MS = 120_000;
const MAX_CACHED = 40;

/** The user can watch one engine of each search: the first in this list that the search uses. */
const displayOrder: SearchEngineId[] = [
  "bing-cn",
  "bing-global",
  "bing-news",
  "yahoo-jp",
  "naver",
  "yandex",
  "baidu",
  "duckduckgo",
  "brave",
  "google",
  "google-news",
  "sogou",
  "so360",
];

type Request = WebSearchRequest & { count: number };

/** Searches the web by opening public search engines in a browser and reading their result pages. */
export class BrowserWebSearchService {
  readonly #background: SearchPageFactory;
  /** The built script of `bridge/searchPage/`, which reads the results inside the page. */
  readonly #pageScript: string;
  readonly #cache = new Map<string, { expiresAt: number; value: SearchExecution }>();
  readonly #searchTabs = new Set<string>();
  /** Searches that the same conversation shows run one after another, because they share a tab. */
  readonly #turns = new KeyedQueues();

  constructor(views: () => Promise<Views>, pageScript: string) {
    this.#background = new OffscreenBrowserSearchPageFactory(views);
    this.#pageScript = pageScript;
  }

  /** When an engine fails, only its own results are missing. A search that finds nothing does not fail. */
  async search(
    request: WebSearchRequest,
    presentation?: SearchPresentation,
    signal: AbortSignal = new AbortController().signal,
  ): Promise<SearchExecution> {
    const query = String(request.query ?? "")
      .toWellFormed()
      .trim();
    if (query === "") throw new Error("搜索关键词不能为空");
    const normalized = { ...request, query, count: normalizeCount(request.count) };
    const plan = planSearch(normalized);
    const { count, freshness } = normalized;
    const { engines, scene, region } = plan;
    const key = JSON.stringify({ query, count, engines, scene, region, freshness });
    const cached = this.#cache.get(key);
    // A search that the user watches is always run anew, so that he sees the page from which the results come.
    if (!presentation && cached && cached.expiresAt > Date.now()) return structuredClone(cached.value);
    this.#cache.delete(key);
    const run = (pages: SearchPageFactory) => this.#run(normalized, plan, pages, signal);
    const execution = presentation
      ? await this.#turns.run(presentation.conversationId, () => run(this.#visiblePages(presentation)))
      : await run(this.#background);
    if (execution.results.length > 0) this.#remember(key, execution);
    return execution;
  }

  #visiblePages(presentation: SearchPresentation): SearchPageFactory {
    return new VisibleBrowserSearchPageFactory(presentation, this.#searchTabs, this.#background);
  }

  async #run(
    request: Request,
    plan: SearchPlan,
    pages: SearchPageFactory,
    signal: AbortSignal,
  ): Promise<SearchExecution> {
    const candidates: SearchCandidate[] = [];
    const outcomes = new Map<SearchEngineId, "found" | { reason: string }>();
    const displayed = chooseDisplayEngine(plan.engines);
    const waiting = [displayed, ...plan.engines.filter((engine) => engine !== displayed)];

    const work = async () => {
      for (let engine = waiting.shift(); engine && !signal.aborted; engine = waiting.shift()) {
        try {
          const found = await this.#ask(engine, engine === displayed, request, plan, pages, signal);
          candidates.push(...found);
          outcomes.set(engine, "found");
        } catch (error) {
          outcomes.set(engine, { reason: normalizeSearchFailure(error) });
        }
      }
    };
    try {
      await Promise.all(Array.from({ length: plan.parallelism }, work));
    } finally {
      pages.finish?.();
    }
    signal.throwIfAborted();

    return {
      results: rankSearchResults(request.query, candidates, request.count, plan.scene),
      providers: plan.engines.filter((engine) => outcomes.get(engine) === "found"),
      failures: plan.engines.flatMap((provider) => {
        const outcome = outcomes.get(provider);
        return typeof outcome === "object" ? { provider, ...outcome } : [];
      }),
      plan,
    };
  }

  async #ask(
    id: SearchEngineId,
    isDisplayed: boolean,
    request: Request,
    plan: SearchPlan,
    pages: SearchPageFactory,
    signal: AbortSignal,
  ): Promise<SearchCandidate[]> {
    const engine = searchEngine(id);
    const { view, dispose } = await pages.create(isDisplayed);
    try {
      await loadSearchPage(view, engine.buildUrl(request, plan.region), signal);
      const found = await extractSearchResults(view, engine, request.count, this.#pageScript);
      if (found.length === 0) throw new Error("搜索页没有可用的自然结果");
      return found;
    } finally {
      dispose?.();
    }
  }

  #remember(key: string, execution: SearchExecution): void {
    this.#cache.set(key, { expiresAt: Date.now() + SEARCH_CACHE_TTL_MS, value: structuredClone(execution) });
    const [oldest] = this.#cache.keys();
    if (this.#cache.size > MAX_CACHED && oldest !== undefined) this.#cache.delete(oldest);
  }
}

function normalizeCount(count: unknown): number {
  return Math.min(Math.max(Math.trunc(Number(count)) || DEFAULT_COUNT, 1), MAX_COUNT);
}

function chooseDisplayEngine(engines: readonly SearchEngineId[]): SearchEngineId | undefined {
  return displayOrder.find((engine) => engines.includes(engine));
}

/**
 * Whether the browser ended during the search. If that happened while the page was being made, the `EndedError` is the
 * cause of another error.
 */
function hasEnded(failure: unknown): boolean {
  return failure instanceof EndedError || (failure instanceof Error && hasEnded(failure.cause));
}

/** Why an engine gave no results, in a few words for the model. */
function normalizeSearchFailure(failure: unknown): string {
  const message = messageOf(failure);
  if (hasEnded(failure) || (failure instanceof LoadError && failure.code === "ERR_ABORTED"))
    return "搜索页面在读完之前被关闭或停止，可以重试";
  if (/ERR_NAME_NOT_RESOLVED|ENOTFOUND/i.test(message)) return "域名无法解析";
  if (/ERR_CONNECTION|ECONN/i.test(message)) return "连接失败";
  if (/abort/i.test(message)) return "搜索已取消";
  return message.length > 240 ? `${message.slice(0, 240).toWellFormed()}…` : message;
}
