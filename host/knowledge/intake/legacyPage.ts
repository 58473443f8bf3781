import { posix } from "node:path";
import { baseName } from "../../../shared/fileNames.ts";
import { encodeLinkTarget, isWebTarget, resolveKnowledgeLink } from "../../../shared/knowledge/pageLinks.ts";
import type { PageStatus } from "../../../shared/knowledge/wiki.ts";
import { textsIn } from "../../../shared/looseValues.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import {
  firstHeading,
  quotedSources,
  withoutMarkdownEnding,
  withoutSourceLines,
} from "../common/markdown.ts";
import { distinct, withSlashes } from "../common/text.ts";
import { titleKey, type WikiPageInput } from "../vault/pageComposition.ts";
import { isPageStatus, parseFrontmatter } from "../vault/pageFormat.ts";

const LEGACY_STATUSES = new Map<unknown, PageStatus>([
  ["draft", "seed"],
  ["stub", "seed"],
  ["stable", "mature"],
  ["done", "mature"],
]);

/** Returns a page of the older knowledge base in the form in which the vault writes pages. */
export function legacyPageInput(path: string, raw: string, modified: Date): WikiPageInput {
  const { fields, body } = parseFrontmatter(raw, path);
  const text = (name: string) => (typeof fields[name] === "string" && fields[name].trim()) || undefined;
  const [folder = "notes", ...subfolders] = path.split("/").slice(0, -1);
  const named = [...textsIn(fields.sources), text("source") ?? "", ...quotedSources(body)];
  const sources = distinct(named.map((source) => source.trim()).filter(Boolean));
  const type = fields.kind === "source" ? "sources" : (text("type") ?? folder);
  const tags = textsIn(fields.tags);
  return {
    title: firstHeading(body) ?? withoutMarkdownEnding(baseName(path)),
    type,
    content: withoutSourceLines(body),
    summary: text("summary"),
    status: isPageStatus(fields.status) ? fields.status : LEGACY_STATUSES.get(fields.status),
    // The page moves from its subfolder up into the category. The subfolder's name, often that of a customer, becomes a
    // tag, so that the page is still found by it.
    tags: [...(tags.length > 0 ? tags : [type]), ...subfolders],
    sources: sources.length > 0 ? sources : ["conversation"],
    related: textsIn(fields.related),
    extraFrontmatter: { legacy_path: path, legacy_updated: modified.toISOString() },
  };
}

/**
 * Adds the name of the file to a title that another page has too. If both names are the same, it adds the name of the
 * folder.
 */
export function toldApart(title: string, path: string): string {
  const parts = withoutMarkdownEnding(path).split("/");
  const hint = parts.findLast((part) => titleKey(part) !== titleKey(title));
  return hint ? `${title} (${hint})` : title;
}

const LINK_TARGET = /(?<=\]\()(?:[^()\s#]|\([^()\s#]*\)){1,2000}(?=[#)])/g;

/**
 * Corrects the links in the text of a page that was moved from the path `from` to the path `to`. `moved` has the new
 * paths of other pages that have moved.
 */
export function withMovedLinks(
  text: string,
  from: string,
  to: string,
  moved: ReadonlyMap<string, string>,
): string {
  const isInSameFolder = posix.dirname(from) === posix.dirname(to);
  return text.replace(LINK_TARGET, (target) => {
    if (isWebTarget(target)) return target;
    const before = resolveKnowledgeLink(from, withSlashes(percentDecoded(target)));
    const now = moved.get(before) ?? before;
    if (now === before && (isInSameFolder || target.startsWith("/"))) return target;
    return encodeLinkTarget(posix.relative(posix.dirname(to), now));
  });
}
