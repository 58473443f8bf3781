import { baseName } from "../../../shared/fileNames.ts";
import type { PageStatus } from "../../../shared/knowledge/wiki.ts";
import { textsIn } from "../../../shared/looseValues.ts";
import {
  firstHeading,
  quotedSources,
  withoutMarkdownEnding,
  withoutSourceLines,
} from "../common/markdown.ts";
import { distinct } from "../common/text.ts";
import type { WikiPageInput } from "../vault/pageComposition.ts";
import { isPageStatus, parseFrontmatter } from "../vault/pageFormat.ts";

const LEGACY_STATUSES = new Map<unknown, PageStatus>([
  ["draft", "seed"],
  ["stub", "seed"],
  ["stable", "mature"],
  ["done", "mature"],
]);

/** A page of the older repository as the vault would have written it. */
export function legacyPageInput(path: string, raw: string, modified: Date): WikiPageInput {
  const { fields, body } = parseFrontmatter(raw, path);
  const text = (name: string) => (typeof fields[name] === "string" && fields[name].trim()) || undefined;
  const folder = path.includes("/") ? path.slice(0, path.indexOf("/")) : "notes";
  const named = [...textsIn(fields.sources), text("source") ?? "", ...quotedSources(body)];
  const sources = distinct(named.map((source) => source.trim()).filter(Boolean));
  return {
    title: firstHeading(body) ?? withoutMarkdownEnding(baseName(path)),
    type: fields.kind === "source" ? "sources" : (text("type") ?? folder),
    content: withoutSourceLines(body),
    summary: text("summary"),
    status: isPageStatus(fields.status) ? fields.status : LEGACY_STATUSES.get(fields.status),
    tags: textsIn(fields.tags),
    sources: sources.length > 0 ? sources : ["conversation"],
    related: textsIn(fields.related),
    extraFrontmatter: { legacy_path: path, legacy_updated: modified.toISOString() },
  };
}
