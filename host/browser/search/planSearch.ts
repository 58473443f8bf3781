import {
  type SearchEngineId,
  type SearchMode,
  type SearchPlan,
  type SearchRegion,
  type SearchScene,
  searchEngineIds,
  type WebSearchRequest,
} from "../../../shared/webSearch.ts";
import {
  CHINA_QUERY,
  COMPANY_QUERY,
  JAPAN_QUERY,
  KOREA_QUERY,
  NEWS_QUERY,
  RUSSIA_QUERY,
  TECHNICAL_QUERY,
} from "./queryPatterns.ts";
import { engineLabel } from "./searchEngines.ts";

const sceneLabels: Record<SearchScene, string> = {
  global: "全球公开网页",
  china: "中国大陆中文网页",
  company: "海外公司与买家",
  technical: "技术与官方资料",
  news: "新闻与时效信息",
  knowledge: "知识与背景资料",
  regional: "目标国家本地网页",
};

const modes: Record<SearchMode, { label: string; engines: number; parallelism: number }> = {
  fast: { label: "快速", engines: 1, parallelism: 1 },
  balanced: { label: "均衡", engines: 2, parallelism: 2 },
  deep: { label: "深度", engines: 4, parallelism: 2 },
};

/** Decides which search engines a search uses, and how many at the same time. */
export function planSearch(request: WebSearchRequest): SearchPlan {
  const { mode = "balanced" } = request;
  const scene = resolveScene(request);
  const region = resolveRegion(request, scene);
  const { engines, parallelism } = modes[mode];
  const named = normalizeEngine(request.engine);
  const route = named
    ? { engines: [named], parallelism: 1, reason: `用户指定搜索引擎：${engineLabel(named)}` }
    : {
        engines: enginesFor(scene, region).slice(0, engines),
        parallelism,
        reason: routeReason(scene, region, mode),
      };
  return { scene, region, mode, ...route };
}

function normalizeEngine(engine: WebSearchRequest["engine"]): SearchEngineId | undefined {
  if (engine === "bing") return "bing-global";
  return searchEngineIds.find((id) => id === engine);
}

function resolveScene({ query, scene, region, legacyScope, freshness }: WebSearchRequest): SearchScene {
  if (scene && scene !== "auto") return scene;
  if (legacyScope === "tech") return "technical";
  if (legacyScope === "knowledge") return "knowledge";
  if (freshness || NEWS_QUERY.test(query)) return "news";
  if (COMPANY_QUERY.test(query)) return "company";
  if (TECHNICAL_QUERY.test(query)) return "technical";
  if (region === "jp" || region === "kr" || region === "ru") return "regional";
  // With "us" or "global", a query in Chinese is about markets abroad, though it may not name them.
  const isAbroad = region === "us" || region === "global";
  return !isAbroad && CHINA_QUERY.test(query) ? "china" : "global";
}

function resolveRegion({ query, region }: WebSearchRequest, scene: SearchScene): SearchRegion {
  if (region && region !== "auto") return region;
  if (JAPAN_QUERY.test(query)) return "jp";
  if (KOREA_QUERY.test(query)) return "kr";
  if (RUSSIA_QUERY.test(query)) return "ru";
  return scene === "china" ? "cn" : "global";
}

function enginesFor(scene: SearchScene, region: SearchRegion): SearchEngineId[] {
  if (scene === "news") return ["google-news", "bing-news", "bing-global", "brave"];
  if (scene === "china" || region === "cn") return ["bing-cn", "baidu", "sogou", "so360"];
  if (region === "jp") return ["google", "yahoo-jp", "bing-global", "duckduckgo"];
  if (region === "kr") return ["google", "naver", "bing-global", "duckduckgo"];
  if (region === "ru") return ["yandex", "google", "bing-global", "duckduckgo"];
  if (scene === "technical") return ["google", "bing-global", "brave", "duckduckgo"];
  return ["google", "bing-global", "duckduckgo", "brave"];
}

function routeReason(scene: SearchScene, region: SearchRegion, mode: SearchMode): string {
  const place = region === "global" ? "全球" : region.toUpperCase();
  return `${sceneLabels[scene]} · ${place} · ${modes[mode].label}检索`;
}
