import type { ChatToolCall } from "../../../shared/conversation.ts";
import { SEARCH_RESULTS_END, SEARCH_RESULTS_START } from "../../../shared/webSearch.ts";
import { toolLeafName } from "../tools/toolNames.ts";

/** A web page that an answer draws on. */
export interface SearchResult {
  title: string;
  /** http or https. */
  url: string;
  /** The site's host name. */
  source: string;
}

/** What the web searches of a turn found, each page once. */
export function searchResultsOf(calls: readonly ChatToolCall[]): SearchResult[] {
  const found = calls
    .filter(({ name }) => toolLeafName(name) === "web_search")
    .flatMap(({ result }) => parseSearchResults(result ?? ""));
  const pages = new Map<string, SearchResult>();
  for (const result of found) if (!pages.has(result.url)) pages.set(result.url, result);
  return [...pages.values()];
}

/** The tool puts its results, as JSON between two marks, in front of the text for the model. */
export function parseSearchResults(result: string): SearchResult[] {
  const start = result.indexOf(SEARCH_RESULTS_START);
  const end = result.indexOf(SEARCH_RESULTS_END, start);
  const marked =
    start === -1 || end === -1 ? undefined : result.slice(start + SEARCH_RESULTS_START.length, end);
  const entries = parseList(marked) ?? parseList(result) ?? [];
  return entries.flatMap((entry) => {
    const { title, url } = Object(entry);
    // A result is made by a web site, and a click on it leaves the program.
    if (typeof title !== "string" || typeof url !== "string") return [];
    return searchResult(title, url) ?? [];
  });
}

/** The part of a search's result that is written for readers. */
export function withoutSearchData(result: string): string {
  const end = result.startsWith(SEARCH_RESULTS_START) ? result.indexOf(SEARCH_RESULTS_END) : -1;
  return end === -1 ? result : result.slice(end + SEARCH_RESULTS_END.length).trimStart();
}

function parseList(text: string | undefined): unknown[] | undefined {
  try {
    const value = JSON.parse(text ?? "");
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function searchResult(title: string, url: string): SearchResult | undefined {
  const address = URL.parse(url);
  if (address?.protocol !== "http:" && address?.protocol !== "https:") return undefined;
  return { title, url: address.href, source: address.hostname };
}

const HEADING = /^(#{1,3}\s*)?\**(来源|参考(来源|资料)?|sources?|references?)\**\s*[:：]?\**$/i;
const NUMBERED = /^(?:[-*]\s+)?(?:\[\d{1,2}\]|\d{1,2}[.)、])\s*(.*)$/;

/**
 * Takes the list of sources off the end of an answer: a heading that stands alone on its line, then numbered
 * lines that each end in a web address. Anything else at the end belongs to the answer.
 */
export function splitSources(text: string): { text: string; sources: SearchResult[] } {
  const sources: SearchResult[] = [];
  const lines = text.trimEnd().split("\n");
  while (lines.length > 0) {
    const line = lines.pop()?.trim();
    if (!line) continue;
    const source = parseSourceLine(line);
    if (source) sources.unshift(source);
    else if (sources.length > 0 && HEADING.test(line)) return { text: lines.join("\n").trimEnd(), sources };
    else break;
  }
  return { text, sources: [] };
}

function parseSourceLine(line: string): SearchResult | undefined {
  const entry = NUMBERED.exec(line)?.[1];
  const start = entry?.search(/https?:\/\//) ?? -1;
  if (!entry || start === -1) return undefined;
  const [url = ""] = /^[^\s<>()[\]]+/.exec(entry.slice(start)) ?? [];
  // Only the brackets of a markdown link may stand behind the address.
  if (entry.length - start - url.length > 1) return undefined;
  const title = entry
    .slice(0, start)
    .replace(/[《》「」【】[\]<(]/g, "")
    .trim()
    .replace(/[-—–:：]$/, "")
    .trim();
  return searchResult(title, url);
}
