import {
  encodeLinkTarget,
  isWebTarget,
  orCode,
  WIKI_LINK,
  withoutCode,
} from "../../../shared/knowledge/pageLinks.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { withoutMarkdownEnding } from "../common/markdown.ts";
import { distinct, withSlashes } from "../common/text.ts";

/**
 * A Markdown link to a page: its text, its path and its anchor. Their lengths are limited as in `WIKI_LINK`, or a text
 * of nothing but opening brackets would take minutes to search.
 */
const MARKDOWN_LINK = /\[([^\]]{0,1000})\]\(([^)#]{1,2000}\.md)(#[^)]{0,1000})?\)/g;

/** The titles of the pages to which a text links. */
export function extractLinkTargets(markdown: string): string[] {
  const text = withoutCode(markdown);
  const wikiTargets = [...text.matchAll(WIKI_LINK)].map(([, target = ""]) => target.trim());
  const links = text.includes(".md") ? [...text.matchAll(MARKDOWN_LINK)] : [];
  return distinct([...wikiTargets, ...links.map(([, , path = ""]) => titleIn(path))]).filter(Boolean);
}

/**
 * Returns the title of the page to which a Markdown link leads: the name of the file, in whatever folder it lies.
 * Returns "" for links to the web, and for links into internal folders, with which pages cite their evidence.
 */
function titleIn(path: string): string {
  const folders = withSlashes(percentDecoded(path)).split("/");
  const fileName = folders.pop() ?? "";
  const isElsewhere = isWebTarget(path) || folders.some((folder) => /^\.+[^.]/.test(folder));
  return isElsewhere ? "" : withoutMarkdownEnding(fileName);
}

const knownTargets = new WeakMap<WikiPage, string[]>();

export function linkTargetsOf(page: WikiPage): string[] {
  let targets = knownTargets.get(page);
  if (!targets) {
    targets = extractLinkTargets([page.content, ...page.related].join("\n"));
    knownTargets.set(page, targets);
  }
  return targets;
}

/** For every link target, the titles of the pages that link to it. */
export function buildInbound(pages: readonly WikiPage[]): Map<string, Set<string>> {
  const inbound = new Map<string, Set<string>>();
  for (const page of pages) {
    for (const target of linkTargetsOf(page)) {
      inbound.set(target, (inbound.get(target) ?? new Set<string>()).add(page.title));
    }
  }
  return inbound;
}

export function withLinksAsText(text: string): string {
  return text
    .replace(WIKI_LINK, (link) => link.slice(2, -2).split(/\\?\|/, 1)[0] ?? "")
    .replace(/!?\[([^\]]{0,1000})\]\([^)]{0,2000}\)/g, "$1");
}

/** Changes the links to the page `title` into links to `newTitle`, whose file is called `newFileName`. */
export function retargetLinks(text: string, title: string, newTitle: string, newFileName: string): string {
  return text
    .replace(orCode(WIKI_LINK), (link, target: string | undefined, rest: string) =>
      target?.trim() === title ? `[[${newTitle}${rest}]]` : link,
    )
    .replace(orCode(MARKDOWN_LINK), (link, label: string, path: string | undefined, anchor = "") => {
      if (path === undefined || titleIn(path) !== title) return link;
      const folder = path.slice(0, withSlashes(path).lastIndexOf("/") + 1);
      return `[${label}](${folder}${encodeLinkTarget(newFileName)}${anchor})`;
    });
}
