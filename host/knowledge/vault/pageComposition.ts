import { basename } from "node:path";
import type { PageStatus, WikiPage } from "../../../shared/knowledge/wiki.ts";
import { firstHeading, headingOf, markFences, withoutMarkdownEnding } from "../common/markdown.ts";
import { distinct, shortened, withSlashes } from "../common/text.ts";
import {
  displayTitle,
  type Frontmatter,
  isPageStatus,
  listedTexts,
  parseFrontmatter,
  splitFrontmatter,
  stringifyFrontmatter,
} from "./pageFormat.ts";
import { retargetLinks, withLinksAsText } from "./wikiLinks.ts";

export interface WikiPageInput {
  title: string;
  type: string;
  content: string;
  sources: string[];
  summary?: string;
  /** If `status`, `tags` or `related` is missing, an existing page keeps its own. */
  status?: PageStatus;
  tags?: string[];
  related?: string[];
  extraFrontmatter?: Frontmatter;
}

const SUMMARY_LENGTH = 200;
const MANAGED_FIELDS = new Set([
  "type",
  "title",
  "summary",
  "status",
  "created",
  "updated",
  "tags",
  "sources",
  "related",
]);

/** Titles with the same key would share one file where the file system ignores letter case. */
export function titleKey(title: string): string {
  return title.trim().toLowerCase();
}

export function validatePageInput({ title, type, content, sources, summary = "" }: WikiPageInput): void {
  if (!title.trim()) throw new Error("页面标题不能为空");
  if (!type.trim()) throw new Error("页面类型不能为空");
  if (!content.trim()) throw new Error("页面正文不能为空");
  if (sources.length === 0) throw new Error("Wiki 页面至少需要一个来源");
  if ([...summary.trim()].length > SUMMARY_LENGTH) throw new Error("页面摘要不能超过 200 字符");
}

/**
 * Reads what a text says about itself in its own front matter. Title and type are left out, because they follow from
 * where its file lies.
 */
export function ownFields(
  path: string,
  text: string,
): Partial<Omit<WikiPageInput, "title" | "type">> & { body: string } {
  if (!splitFrontmatter(text)) return { body: text };
  const { fields, body } = parseFrontmatter(text, path);
  const list = (name: string) => (fields[name] ? listedTexts(fields[name]) : undefined);
  return {
    body,
    summary: typeof fields.summary === "string" ? fields.summary : undefined,
    status: isPageStatus(fields.status) ? fields.status : undefined,
    tags: list("tags"),
    related: list("related"),
    sources: list("sources"),
    extraFrontmatter: Object.fromEntries(
      Object.entries(fields).filter(([name]) => !MANAGED_FIELDS.has(name)),
    ),
  };
}

function validateExtraFrontmatter(fields: Frontmatter): void {
  const isNested = (value: unknown) => typeof value === "object" && value !== null;
  for (const [key, value] of Object.entries(fields)) {
    if (MANAGED_FIELDS.has(key)) throw new Error(`extraFrontmatter 不能覆盖托管字段：${key}`);
    if (Array.isArray(value)) {
      if (value.some(isNested)) throw new Error(`额外字段不能包含嵌套对象：${key}`);
    } else if (isNested(value)) throw new Error(`额外字段必须是标量或标量数组：${key}`);
  }
}

/** Returns the first line that can serve as a summary: no heading, quotation, list item, table row or code. */
function firstProseLine(content: string): string {
  for (const { line: untrimmed, isFenced } of markFences(content)) {
    const line = untrimmed.trim();
    if (isFenced || line === "" || /^([#>|]|[-*+]\s)/.test(line)) continue;
    return shortened(withLinksAsText(line), SUMMARY_LENGTH);
  }
  return "待补充摘要";
}

/**
 * Reads a file that is no valid page as if it were one, so that it can be searched and listed. It has no front matter,
 * or none that can be read.
 */
export function readLoosely(path: string, raw: string): WikiPage {
  const folders = path.split("/").slice(0, -1);
  const summary = firstProseLine(splitFrontmatter(raw)?.body ?? raw);
  return {
    path,
    title: displayTitle(path, raw),
    type: folders[0] ?? "",
    status: "seed",
    summary,
    created: "",
    updated: "",
    tags: folders,
    sources: [],
    related: [],
    content: raw,
    frontmatter: {},
  };
}

/**
 * Returns the text of a page's file. Front matter fields of the existing page that the program does not know stay,
 * unless `extraFrontmatter` replaces them.
 */
export function composePage(input: WikiPageInput, existing: WikiPage | undefined): string {
  const { content, extraFrontmatter = {} } = input;
  validateExtraFrontmatter(extraFrontmatter);
  const now = new Date().toISOString();
  const [type, title] = [input.type.trim(), input.title.trim()];
  const fields = {
    ...existing?.frontmatter,
    ...extraFrontmatter,
    type,
    title,
    summary: input.summary?.trim() || firstProseLine(content),
    status: input.status ?? existing?.status ?? "developing",
    created: existing?.created ?? now,
    updated: now,
    tags: distinct([input.tags, existing?.tags].find((tags) => tags?.length) ?? [type]),
    sources: distinct(input.sources),
    related: distinct(input.related ?? existing?.related ?? []),
  };
  return stringifyFrontmatter(fields, firstHeading(content) ? content : `# ${title}\n\n${content}`);
}

export interface Renaming {
  source: WikiPage;
  newTitle: string;
  newPath: string;
}

/**
 * Returns the text that `page` needs after `source` was renamed: with new links or, if it is `source` itself, with the
 * new title. Undefined if nothing changes.
 */
export function composeAfterRenaming(
  page: WikiPage,
  { source, newTitle, newPath }: Renaming,
): { text: string; hasNewLinks: boolean } | undefined {
  const retarget = (text: string) => retargetLinks(text, source.title, newTitle, basename(newPath));
  const retargetEntry = (entry: unknown) => {
    if (typeof entry !== "string") return entry;
    if (entry.trim() === source.title) return newTitle;
    const path = withSlashes(entry.trim());
    if (path === source.path) return newPath;
    return path === withoutMarkdownEnding(source.path) ? withoutMarkdownEnding(newPath) : retarget(entry);
  };
  const content = retarget(page.content);
  const entries: unknown[] = Array.isArray(page.frontmatter.related) ? page.frontmatter.related : [];
  const related = entries.map(retargetEntry);
  const hasNewRelated = related.some((entry, at) => entry !== entries[at]);
  const hasNewLinks = hasNewRelated || content !== page.content;
  const isSource = page === source;
  if (!hasNewLinks && !isSource) return undefined;
  const fields = {
    ...page.frontmatter,
    ...(hasNewRelated && { related }),
    ...(isSource && { title: newTitle }),
    updated: new Date().toISOString(),
  };
  const body = isSource ? withNewHeading(content, source.title, newTitle) : content;
  return { text: stringifyFrontmatter(fields, body), hasNewLinks };
}

export function withNewHeading(content: string, title: string, newTitle: string): string {
  return [...markFences(content)]
    .map(({ line, isFenced }) => (!isFenced && headingOf(line) === title ? `# ${newTitle}` : line))
    .join("\n");
}
