/*
 * Offers web search to the model as a tool and turns the outcome into text. A call's input is
 * reduced to a valid request, passed to the `search` function given at creation, and its results
 * are written out twice: as marked JSON for the chat and as a numbered list. The numbering belongs
 * to the tool object, so it runs on from one call to the next.
 */
import { makeRawSchema, number, text } from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import {
  SEARCH_RESULTS_END,
  SEARCH_RESULTS_START,
  type SearchExecution,
  SourceNumbers,
  searchEngineIds,
  searchFreshnesses,
  searchModes,
  searchRegions,
  searchScenes,
  type WebSearchRequest,
} from "../../../shared/webSearch.ts";
import type { BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { engineLabel } from "./searchEngines.ts";

/**
 * Left out of the engines that the model may name. An input that names one is treated like an
 * unknown value.
 */
const hiddenEngines = ["google-news", "bing-news"];
/**
 * Used both for the schema shown to the model and for checking its input in `readRequest`, so the
 * two can't drift apart. "bing" is added by hand, next to the ids from `searchEngineIds`.
 */
const choices = {
  engine: ["auto", ...searchEngineIds.filter((id) => !hiddenEngines.includes(id)), "bing"],
  scene: ["auto", ...searchScenes],
  region: ["auto", ...searchRegions],
  mode: searchModes,
  scope: ["auto", "web", "tech", "knowledge"],
  freshness: searchFreshnesses,
};

const parameters = makeRawSchema(
  {
    query: text("搜索关键词。专有名词保持原文；搜索目标国家信息时尽量使用当地语言关键词。"),
    count: number("结果数量，默认 8，最大 20。"),
    engine: {
      type: "string",
      enum: choices.engine,
      description: "一般保持 auto。只有用户明确指定搜索引擎或需要复核某一来源时才指定。",
    },
    scene: {
      type: "string",
      enum: choices.scene,
      description:
        "搜索场景。company 用于海外公司/采购商，technical 用于代码和官方技术资料，regional 用于目标国家本地网页。",
    },
    region: {
      type: "string",
      enum: choices.region,
      description: "目标市场/地区。auto 默认从关键词判断；明确的目标国家应主动填写。",
    },
    mode: {
      type: "string",
      enum: choices.mode,
      description: "fast 单引擎最快；balanced 双引擎兼顾速度与质量（默认）；deep 最多四引擎交叉验证。",
    },
    scope: {
      type: "string",
      enum: choices.scope,
      description: "旧版兼容字段；新调用优先使用 scene。",
    },
    freshness: {
      type: "string",
      enum: choices.freshness,
      description: "时效筛选；由支持的搜索源应用。",
    },
  },
  ["query"],
);

export function createWebSearchTool(
  search: (request: WebSearchRequest, signal: AbortSignal) => Promise<SearchExecution>,
): BackendToolSpec {
  // Made once per tool, not per call: a page found again in a later search keeps its number, and
  // new pages continue the count.
  const numbers = new SourceNumbers();
  return {
    name: "web_search",
    description:
      "使用 Tavo 内置 Chromium 搜索公开互联网，不需要搜索 API Key。auto 会根据场景、地区和时效自动选择引擎：海外/全球使用 Google + Bing 国际版，中国大陆使用 Bing 国内版 + 百度，技术资料优先 Google/Bing/官方文档，新闻使用 Google News/Bing News，日本、韩国、俄语区会补 Yahoo Japan、Naver、Yandex。搜索页通过真实浏览器渲染；遇到 Google 验证页会自动使用其他引擎，不绕过人机验证。结果经过跨引擎去重、相关性评分和域名多样性排序。查询目标国家资料时，优先使用该市场的原文关键词。找到目标文章后，用 http_fetch extract=article 阅读正文；登录或交互页面再用 browser_action。",
    parameters,
    reach: reachesNothing,
    async execute(input, signal) {
      const request = readRequest(input);
      // The query is already trimmed, so one of blanks alone stops here and `search` isn't called.
      if (request.query === "") return "Error: query 不能为空";
      return describeSearch(request.query, await search(request, signal), numbers);
    },
  };
}

/** Reads the model's input. An option with an unknown value counts as missing. */
function readRequest(input: Record<string, unknown>): WebSearchRequest {
  const choice = (name: keyof typeof choices) =>
    (choices[name] as readonly unknown[]).includes(input[name]) ? input[name] : undefined;
  // A missing or unreadable `count` becomes NaN rather than undefined, so `search` has to cope
  // with that. The cast is needed because `choice` returns values of unknown type.
  return {
    query: String(input.query ?? "").trim(),
    count: Number(input.count),
    engine: choice("engine"),
    scene: choice("scene"),
    region: choice("region"),
    mode: choice("mode"),
    legacyScope: choice("scope"),
    freshness: choice("freshness"),
  } as WebSearchRequest;
}

function describeSearch(
  query: string,
  { results, providers, failures, plan }: SearchExecution,
  numbers: SourceNumbers,
): string {
  const reasons = failures.map(({ provider, reason }) => `${engineLabel(provider)}: ${reason}`).join("；");
  if (results.length === 0) {
    // With no failures `reasons` is the empty string, and `&&` then adds nothing, not even the
    // line break.
    return `没有找到与「${query}」相关的搜索结果。${reasons && `\n搜索源状态：${reasons}`}`;
  }
  const sources = providers.map(engineLabel).join(" + ") || "未知";
  const header = `搜索结果（共 ${results.length} 条，${plan.reason}，来源：${sources}）`;
  const entries = results.map(
    ({ title, source, snippet, url }) =>
      `${numbers.of(URL.parse(url)?.href ?? url)}. **${title}** — ${source ?? ""}\n   ${snippet}\n   🔗 ${url}`,
  );
  return [
    hiddenResults(results),
    reasons ? `${header}\n提示：部分搜索源不可用，已自动切换。` : header,
    ...entries,
  ].join("\n\n");
}

/** The results once more, in a form from which the chat shows them as the sources of the answer. */
function hiddenResults(results: SearchExecution["results"]): string {
  const json = JSON.stringify(
    results.map(({ title, url, snippet, source = "" }) => ({ title, url, snippet, source })),
  );
  // A result's title could contain `SEARCH_RESULTS_END`, and so end this part too early.
  return SEARCH_RESULTS_START + json.replaceAll(">", "\\u003e") + SEARCH_RESULTS_END;
}
