import type { View } from "../../../desktop/views/View.ts";
import type { SearchPageContent } from "../../../shared/searchPage.ts";
import type { SearchCandidate } from "./rankSearchResults.ts";
import { googleTarget, parseWebUrl } from "./searchAddresses.ts";
import type { SearchEngineTemplate } from "./searchEngines.ts";

const READ_LIMIT_MS = 10_000;

/** Reads the results from a search engine's page. `script` is the built script of `bridge/searchPage/`. */
export async function extractSearchResults(
  view: View,
  engine: SearchEngineTemplate,
  count: number,
  script: string,
): Promise<SearchCandidate[]> {
  const call = `(() => { ${script}\nreturn bridge.readSearchPage(${JSON.stringify(engine.selectors)}); })()`;
  const page = await view.evaluate<SearchPageContent>(call, READ_LIMIT_MS);
  if (isRobotCheck(page, engine)) throw new Error(`${engine.label} 返回了验证页或人机检查`);
  return candidatesOf(page, engine.id).slice(0, Math.max(count, 12));
}

/**
 * Whether the engine wants proof that a human is searching. The query itself may contain words such as "captcha". So
 * its part of the address is not searched for them, nor is the text of a page with results.
 */
export function isRobotCheck(page: SearchPageContent, engine: SearchEngineTemplate): boolean {
  const { host = "", pathname = "" } = URL.parse(page.url) ?? {};
  const holds = (text: string, patterns: string[]) =>
    patterns.some((pattern) => text.toLowerCase().includes(pattern.toLowerCase()));
  if (holds(host + pathname, engine.blockedUrlPatterns)) return true;
  const hasResults = page.hasOwnContainers && page.entries.length > 0;
  return !hasResults && holds(`${page.title}\n${page.text}`, engine.blockedTextPatterns);
}

/** The page's results. An address that occurs more than once counts only at its first place. */
function candidatesOf({ entries }: SearchPageContent, engine: SearchEngineTemplate["id"]): SearchCandidate[] {
  const places = new Map<string, SearchCandidate>();
  for (const { title, url: address, snippet, publishedDate, sponsored } of entries) {
    const link = parseWebUrl(address);
    const url = link && parseWebUrl(googleTarget(link) ?? link.href)?.href;
    if (!url || places.has(url)) continue;
    places.set(url, {
      title: title.toWellFormed(),
      url,
      snippet: snippet.toWellFormed(),
      ...(publishedDate && { publishedDate: publishedDate.toWellFormed() }),
      engine,
      engineRank: places.size + 1,
      sponsored,
    });
  }
  return [...places.values()];
}
