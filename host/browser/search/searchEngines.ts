/*
 * Holds, for each search engine, what is needed to open its results page and read it: an address
 * builder, CSS selectors, and the texts that give away a robot check. `searchEngine` joins an
 * entry of the `templates` table with its id and hides the entry's own `buildUrl` behind one that
 * first puts the query into new parameters as `q`. The Google, Bing, DuckDuckGo and Brave entries
 * add to these parameters and serialise them; the remaining entries ignore them and encode the
 * query into an address of their own. No page is loaded here.
 */
import type { ResultSelectors } from "../../../shared/searchPage.ts";
import type {
  SearchEngineId,
  SearchFreshness,
  SearchRegion,
  WebSearchRequest,
} from "../../../shared/webSearch.ts";

export interface SearchEngineTemplate {
  id: SearchEngineId;
  label: string;
  selectors: ResultSelectors;
  /** Texts in a page's host or path by which the engine's robot check is recognised. */
  blockedUrlPatterns: string[];
  /** Texts in a page's title or body by which the engine's robot check is recognised. */
  blockedTextPatterns: string[];
  /**
   * `count` must be a real number by now. `Math.max(NaN, 10)` is NaN, which would end up in
   * Google's and Baidu's addresses.
   */
  buildUrl(request: WebSearchRequest & { count: number }, region: SearchRegion): string;
}

/**
 * An entry of the table. It has no id, since its key is the id, and its `buildUrl` may change the
 * `params` it is given, because they are made anew for each call.
 */
type Template = Omit<SearchEngineTemplate, "id" | "buildUrl"> & {
  /** Makes the search's address. `params` already holds the query as `q`. */
  buildUrl(
    params: URLSearchParams,
    request: WebSearchRequest & { count: number },
    region: SearchRegion,
  ): string;
};

/**
 * Being sent to this host counts as blocked for both Google entries, as no results can be read
 * from a consent page.
 */
const GOOGLE_CONSENT_HOST = "consent.google.com";
const BAIDU_VERIFICATION_HOST = "wappass.baidu.com";

/**
 * Shared by web and news search, so a change here affects both. `a:has(h3)` matches a link that
 * wraps the heading, while `a[href]` matches any link in the result.
 */
const GOOGLE_RESULT_SELECTORS: ResultSelectors = {
  containers: ["div.tF2Cxc", "div.SoaBEf", "div.g", "div.MjjYud"],
  link: ["a:has(h3)", "a[href]"],
  title: ["h3", '[role="heading"]'],
  snippet: [".VwiC3b", "[data-sncf]", ".GI74Re"],
  date: ["time"],
};

const BING_RESULT_SELECTORS: ResultSelectors = {
  containers: ["#b_results .b_algo"],
  link: ["h2 a[href]"],
  title: ["h2"],
  snippet: [".b_caption p", "p"],
  date: [".news_dt"],
};

/**
 * The three Bing entries have no address patterns, so these texts are their sole sign of a robot
 * check. The Chinese one is needed because `bing-cn` asks for pages in that language.
 */
const bingBlockedTexts = ["captcha", "verify you are human", "验证你是人类"];

/**
 * The `Record` type makes the compiler demand an entry for each id. Entries can name functions
 * that stand further down, such as `googleUrl`, because function declarations are hoisted.
 */
const templates: Record<SearchEngineId, Template> = {
  google: {
    label: "Google",
    selectors: GOOGLE_RESULT_SELECTORS,
    blockedUrlPatterns: ["/sorry/", GOOGLE_CONSENT_HOST],
    blockedTextPatterns: ["unusual traffic", "我们的系统检测到您的计算机网络中存在异常流量", "captcha"],
    buildUrl: googleUrl,
  },
  "google-news": {
    label: "Google News",
    selectors: GOOGLE_RESULT_SELECTORS,
    blockedUrlPatterns: ["/sorry/", GOOGLE_CONSENT_HOST],
    blockedTextPatterns: ["unusual traffic", "异常流量", "captcha"],
    // News is Google's normal search plus `tbm`. `googleUrl` doesn't set that name itself, so the
    // value survives the call.
    buildUrl: (params, request, region) => {
      params.set("tbm", "nws");
      return googleUrl(params, request, region);
    },
  },
  "bing-global": {
    label: "Bing 国际版",
    selectors: BING_RESULT_SELECTORS,
    blockedUrlPatterns: [],
    blockedTextPatterns: bingBlockedTexts,
    // Language and market are fixed, so neither the request's region nor its `count` changes this
    // address.
    buildUrl: (params, { freshness }) => {
      setAll(params, { ensearch: "1", setlang: "en-us", mkt: "en-US" });
      setBingFreshness(params, freshness);
      return `https://www.bing.com/search?${params}`;
    },
  },
  "bing-cn": {
    label: "Bing 国内版",
    selectors: BING_RESULT_SELECTORS,
    blockedUrlPatterns: [],
    blockedTextPatterns: bingBlockedTexts,
    // Same host and path as `bing-global`; the two differ just in the parameters set here.
    buildUrl: (params, { freshness }) => {
      setAll(params, { setlang: "zh-hans", mkt: "zh-CN" });
      setBingFreshness(params, freshness);
      return `https://www.bing.com/search?${params}`;
    },
  },
  "bing-news": {
    label: "Bing News",
    selectors: {
      containers: ["#algocore .news-card", ".news-card", ".newsitem"],
      link: ["a.title[href]", "a[href]"],
      title: [".title", "h2", "h3"],
      snippet: [".snippet", ".description"],
      date: [".source span", "time"],
    },
    blockedUrlPatterns: [],
    blockedTextPatterns: bingBlockedTexts,
    // News has its own path, but the freshness filter is written the same way as for the web
    // search.
    buildUrl: (params, { freshness }) => {
      setAll(params, { ensearch: "1", setlang: "en-us", mkt: "en-US", form: "QBNH" });
      setBingFreshness(params, freshness);
      return `https://www.bing.com/news/search?${params}`;
    },
  },
  baidu: {
    label: "百度",
    selectors: {
      containers: ["#content_left .c-container", "#content_left [mu]"],
      link: ["h3 a[href]", "a[href] h3"],
      title: ["h3"],
      snippet: [".c-abstract", ".content-right_8Zs40", ".c-span-last", '[class*="content-right"]'],
      date: [".c-color-gray2", ".c-gap-right-small"],
    },
    blockedUrlPatterns: [BAIDU_VERIFICATION_HOST],
    blockedTextPatterns: ["安全验证", "请输入验证码", "网络不给力"],
    // Baidu takes the query as `wd`, so the prepared `q` is of no use. At least ten results are
    // asked for: a `count` of 8 gives `rn=10`, one of 20 gives `rn=20`.
    buildUrl: (_, { query, count }) =>
      `https://www.baidu.com/s?wd=${encodeURIComponent(query)}&rn=${Math.max(count, 10)}`,
  },
  duckduckgo: {
    label: "DuckDuckGo",
    selectors: {
      containers: ['[data-testid="result"]', "article[data-testid]", "article"],
      link: ['a[data-testid="result-title-a"][href]', "h2 a[href]"],
      title: ["h2", '[data-testid="result-title-a"]'],
      snippet: ['[data-result="snippet"]', '[data-testid="result-snippet"]'],
      date: ["time", '[data-testid="result-extras"]'],
    },
    blockedUrlPatterns: ["/challenge"],
    blockedTextPatterns: ["captcha", "anomaly detected"],
    // One of the builders that use the region. For Japan and the past week it adds
    // `ia=web&kl=jp-jp&df=w`; without a freshness, `df` is left out.
    buildUrl: (params, { freshness }, region) => {
      setAll(params, { ia: "web", kl: duckDuckGoRegion(region) });
      if (freshness) params.set("df", freshnessLetter(freshness));
      return `https://duckduckgo.com/?${params}`;
    },
  },
  brave: {
    label: "Brave Search",
    selectors: {
      containers: ['#results .snippet[data-type="web"]', "#results .snippet", ".snippet"],
      link: ["a[href]"],
      title: [".title", ".snippet-title", "h3"],
      snippet: [".snippet-description", ".description", ".snippet-content"],
      date: ["time", ".snippet-date"],
    },
    blockedUrlPatterns: ["/challenge"],
    blockedTextPatterns: ["captcha", "verify you are human"],
    // Brave wants a `p` before the letter, so "month" becomes `tf=pm`.
    buildUrl: (params, { freshness }) => {
      params.set("source", "web");
      if (freshness) params.set("tf", `p${freshnessLetter(freshness)}`);
      return `https://search.brave.com/search?${params}`;
    },
  },
  sogou: {
    label: "搜狗",
    selectors: {
      containers: [".vrwrap", ".rb"],
      link: ["h3 a[href]"],
      title: ["h3"],
      snippet: [".str-text-info", ".text-layout", ".ft"],
      date: [".cite-date", "time"],
    },
    blockedUrlPatterns: ["antispider"],
    blockedTextPatterns: ["访问过于频繁", "请输入验证码", "安全验证"],
    // Region, freshness and `count` have no effect here. `encodeURIComponent` is needed because
    // the query goes straight into the text of the address, where an `&` would otherwise start a
    // new parameter.
    buildUrl: (_, { query }) => `https://www.sogou.com/web?query=${encodeURIComponent(query)}`,
  },
  so360: {
    label: "360 搜索",
    selectors: {
      containers: [".res-list", ".result"],
      link: ["h3 a[href]"],
      title: ["h3"],
      snippet: [".res-desc", ".summary", ".mh-name"],
      date: [".gray", "time"],
    },
    blockedUrlPatterns: ["verify"],
    blockedTextPatterns: ["请输入验证码", "访问过于频繁", "安全验证"],
    buildUrl: (_, { query }) => `https://www.so.com/s?q=${encodeURIComponent(query)}`,
  },
  yandex: {
    label: "Yandex",
    selectors: {
      containers: [".serp-item", "[data-cid]"],
      link: ["h2 a[href]", ".OrganicTitle-Link[href]"],
      title: ["h2", ".OrganicTitle"],
      snippet: [".OrganicTextContentSpan", ".TextContainer"],
      date: [".Organic-ContentWrapper time", "time"],
    },
    blockedUrlPatterns: ["showcaptcha"],
    blockedTextPatterns: ["captcha", "робот"],
    // `lr` is the same for each request, whatever its region.
    buildUrl: (_, { query }) => `https://yandex.com/search/?text=${encodeURIComponent(query)}&lr=213`,
  },
  naver: {
    label: "Naver",
    selectors: {
      containers: [".api_subject_bx", ".total_wrap"],
      link: ["a.link_tit[href]", "a.api_txt_lines[href]"],
      title: [".link_tit", ".api_txt_lines"],
      snippet: [".dsc_txt", ".api_txt_lines"],
      date: [".sub_txt", "time"],
    },
    blockedUrlPatterns: [],
    blockedTextPatterns: ["captcha", "자동입력 방지"],
    buildUrl: (_, { query }) => `https://search.naver.com/search.naver?query=${encodeURIComponent(query)}`,
  },
  "yahoo-jp": {
    label: "Yahoo! Japan",
    selectors: {
      containers: ["#contents__wrap .sw-Card", "#WS2m .Algo", ".Algo"],
      link: ["h3 a[href]", "a[href]"],
      title: ["h3", ".sw-Card__title"],
      snippet: [".sw-Card__summary", ".compText"],
      date: ["time", ".sw-Card__date"],
    },
    blockedUrlPatterns: ["captcha"],
    blockedTextPatterns: ["ロボット", "captcha"],
    buildUrl: (_, { query }) => `https://search.yahoo.co.jp/search?p=${encodeURIComponent(query)}`,
  },
};

/**
 * Returns a new object on each call, but its selectors and pattern lists are those of the table. A
 * caller that changed them would change them for later searches too.
 */
export function searchEngine(id: SearchEngineId): SearchEngineTemplate {
  const template = templates[id];
  return {
    ...template,
    id,
    // Must stand after the spread, which also brings the entry's `buildUrl` with its different
    // parameters. New `URLSearchParams` for each call keep one search's freshness filter out of
    // the next.
    buildUrl: (request, region) =>
      template.buildUrl(new URLSearchParams({ q: request.query }), request, region),
  };
}

export function engineLabel(id: SearchEngineId): string {
  return templates[id].label;
}

/**
 * `set` replaces a value that is already there, so no name appears twice. A `q` among `values`
 * would overwrite the query.
 */
function setAll(params: URLSearchParams, values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) params.set(name, value);
}

/**
 * Completes `params` for web and news search alike. The query "chairs" with a count of 8, region
 * "jp" and freshness "week" gives `q=chairs&num=10&hl=ja&gl=jp&pws=0&tbs=qdr%3Aw`.
 */
function googleUrl(
  params: URLSearchParams,
  { count, freshness }: { count: number; freshness?: SearchFreshness },
  region: SearchRegion,
): string {
  // "global" is no country code, so `gl` falls back to "us" for it; the other regions are passed
  // on as they are.
  setAll(params, {
    num: String(Math.max(count, 10)),
    hl: googleLanguage(region),
    gl: region === "global" ? "us" : region,
    pws: "0",
  });
  if (freshness) params.set("tbs", `qdr:${freshnessLetter(freshness)}`);
  return `https://www.google.com/search?${params}`;
}

/**
 * A region added to `SearchRegion` needs a row here and in `duckDuckGoRegion`; without one the
 * lookup gives undefined.
 */
function googleLanguage(region: SearchRegion): string {
  return { cn: "zh-CN", jp: "ja", kr: "ko", ru: "ru", global: "en", us: "en" }[region];
}

/**
 * The country comes first here: China is `cn-zh`, where Google's language code is `zh-CN`.
 */
function duckDuckGoRegion(region: SearchRegion): string {
  return { cn: "cn-zh", jp: "jp-jp", kr: "kr-kr", ru: "ru-ru", global: "us-en", us: "us-en" }[region];
}

/**
 * The inner quotes belong to the value: "week" gives `ex1:"ez2"`, which is escaped to
 * `filters=ex1%3A%22ez2%22` in the address. Without a freshness no filter is set.
 */
function setBingFreshness(params: URLSearchParams, freshness: SearchFreshness | undefined): void {
  if (freshness) params.set("filters", `ex1:"ez${{ day: 1, week: 2, month: 3 }[freshness]}"`);
}

/**
 * Gives "d", "w" or "m" for day, week and month. This works because the first letters differ; a
 * new value such as "minute" would be taken for a month.
 */
function freshnessLetter(freshness: SearchFreshness): string {
  return freshness.charAt(0);
}
