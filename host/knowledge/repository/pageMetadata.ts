import { textsIn } from "../../../shared/looseValues.ts";
import { linesOf, quotedSources } from "../common/markdown.ts";
import { collapseWhiteSpace, distinct, firstCharacters } from "../common/text.ts";
import { displayTitle, parseFrontmatter, splitFrontmatter } from "../vault/pageFormat.ts";

const FRONTMATTER_LINES = 40;
const SHORTEST_SUMMARY = 12;
const LONGEST_SUMMARY = 140;
/** A heading, a quote, a list item, a table row, a fence or a bare address. */
const NO_PROSE = /^(#{1,6}\s|>|[-*+]\s|\||`{3,}|https?:\/\/)/i;

export interface RepositoryPage {
  path: string;
  content: string;
  title: string;
  summary: string;
  sources: string[];
  /** It stands for a raw file, and is as unchangeable as that. */
  isSource: boolean;
}

export function describePage(path: string, content: string): RepositoryPage {
  const fields = looseFrontmatter(content);
  return {
    path,
    content,
    title: displayTitle(path, content),
    summary: fields.get("summary") || proseSummary(content),
    sources: distinct([...quotedSources(content), ...frontmatterSources(content, fields)]),
    isSource: fields.get("kind") === "source",
  };
}

export function frontmatterSources(content: string, fields = looseFrontmatter(content)): string[] {
  const written = fields.get("sources") ?? "[]";
  const listed = written ? written.replace(/^\[|\]$/g, "").split(",") : listBelow("sources", content);
  return [fields.get("source") ?? "", ...listed].map((source) => source.trim()).filter(Boolean);
}

/** The vault writes its lists with an item on each line. */
function listBelow(name: string, content: string): string[] {
  try {
    return textsIn(parseFrontmatter(content).fields[name]);
  } catch {
    return [];
  }
}

/** Every value as a text. Unlike a YAML reader it never fails: these pages are written by hand and by models. */
function looseFrontmatter(content: string): Map<string, string> {
  const [first, ...lines] = content.split("\n", FRONTMATTER_LINES).map((line) => line.trim());
  const fields = new Map<string, string>();
  for (const line of first === "---" ? lines : []) {
    if (line === "---") break;
    const [, key, value = ""] = /^([^:]+):(.*)$/.exec(line) ?? [];
    if (key) fields.set(key.trim(), value.trim().replace(/^["']|["']$/g, ""));
  }
  return fields;
}

/** The first whole sentence, or else the first line of some length. */
export function proseSummary(content: string): string {
  let first: string | undefined;
  for (const line of linesOf(splitFrontmatter(content)?.body ?? content)) {
    if (NO_PROSE.test(line.trim())) continue;
    const text = collapseWhiteSpace(
      line
        .replace(/(!?)\[([^\]]{0,1000})\]\([^)]{0,2000}\)/g, (_, isImage, label) => (isImage ? "" : label))
        .replace(/[*`]|__|~~/g, ""),
    );
    if (text.length < SHORTEST_SUMMARY) continue;
    if (/[。！？!?]/.test(text)) return firstCharacters(text, LONGEST_SUMMARY);
    first ??= text;
  }
  return firstCharacters(first ?? "", LONGEST_SUMMARY);
}
