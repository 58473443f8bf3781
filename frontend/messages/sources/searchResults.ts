import type { ChatToolCall } from "../../../shared/conversation.ts";
import { SEARCH_RESULTS_END, SEARCH_RESULTS_START, SourceNumbers } from "../../../shared/webSearch.ts";
import { CJK_PUNCTUATION } from "../markdown/cjkAddresses.ts";
import { toolLeafName } from "../tools/toolNames.ts";

/** A web page that an answer draws on. */
export interface SearchResult {
  title: string;
  /** Begins with "http:" or "https:". */
  url: string;
  /** The site's host name. */
  source: string;
}

/** What the web searches of a turn found, each page once. */
export function searchResultsOf(calls: readonly ChatToolCall[]): SearchResult[] {
  const searches = calls.filter(({ name }) => toolLeafName(name) === "web_search");
  const numbers = new SourceNumbers();
  const pages: SearchResult[] = [];
  for (const page of searches.flatMap(({ result }) => parseSearchResults(result ?? ""))) {
    pages[numbers.of(page.url) - 1] ??= page;
  }
  return pages;
}

/**
 * Reads the result of a `web_search` call. The tool puts the pages that it found, as JSON between two marks, before the
 * text for the model.
 */
export function parseSearchResults(result: string): SearchResult[] {
  const start = result.indexOf(SEARCH_RESULTS_START);
  const end = result.indexOf(SEARCH_RESULTS_END, start);
  const marked =
    start === -1 || end === -1 ? undefined : result.slice(start + SEARCH_RESULTS_START.length, end);
  const entries = parseList(marked) ?? parseList(result) ?? [];
  return entries.flatMap((entry) => {
    const { title, url } = Object(entry);
    // Web sites have written the titles and addresses, and a click on one leaves the program. So both are checked.
    if (typeof title !== "string" || typeof url !== "string") return [];
    return searchResult(title, url) ?? [];
  });
}

/** The text of a search's result, without the JSON that the tool has put before it. */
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

const NAME = "(?:来源|参考(?:来源|资料)?|sources?|references?)";
/** The heading above a list of sources: alone on its line, or in running text right before the first source. */
const HEADING = new RegExp(
  `(?:^|(?<=[。！？.!?]))[ \\t]*(?:#{1,3}[ \\t]*)?\\**${NAME}\\**[ \\t]*[:：]?\\**[ \\t]*(?=$|\\[\\d)`,
  "gim",
);
const MARKER = /\s*(?:[-*]\s+)?(?:\[\d{1,2}\]|\d{1,2}[.)、])\s*/y;
/** The web address that ends a source. The bracket of a markdown link and the end of a sentence may follow it. */
const ADDRESS = new RegExp(`(https?://[^\\s<>()[\\]${CJK_PUNCTUATION}]+)[)>]?[。；，、]?(?=\\s|$)`, "y");
const LONGEST_TITLE = 300;

/**
 * Takes the list of sources off the end of an answer: a heading, then numbered entries that each end in a web address.
 * Anything else at the end belongs to the answer.
 */
export function splitSources(text: string): { text: string; sources: SearchResult[] } {
  const heading = [...text.matchAll(HEADING)].at(-1);
  const sources = heading && parseSources(text.slice(heading.index + heading[0].length).trim());
  return sources?.length ? { text: text.slice(0, heading?.index).trimEnd(), sources } : { text, sources: [] };
}

/** The sources in a list, or nothing if the text holds anything else. */
function parseSources(list: string): SearchResult[] | undefined {
  const sources: SearchResult[] = [];
  for (let position = 0; position < list.length; position = ADDRESS.lastIndex) {
    MARKER.lastIndex = position;
    if (!MARKER.test(list)) return undefined;
    const beginning = list.slice(MARKER.lastIndex, MARKER.lastIndex + LONGEST_TITLE);
    const length = beginning.search(/https?:\/\//);
    ADDRESS.lastIndex = MARKER.lastIndex + length;
    const [, url = ""] = (length !== -1 && ADDRESS.exec(list)) || [];
    const title = beginning.slice(0, length);
    // If the title contains the number of another entry, this entry has no address of its own, and would get that of
    // the next one.
    const source = /\[\d{1,2}\]|\n\s*\d{1,2}[.)、]/.test(title) ? undefined : searchResult(bare(title), url);
    if (!source) return undefined;
    sources.push(source);
  }
  return sources;
}

function bare(title: string): string {
  return title
    .replace(/[《》「」【】[\]<(]/g, "")
    .trim()
    .replace(/[-—–:：]$/, "")
    .trim();
}
