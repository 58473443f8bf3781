import { baseName } from "../fileNames.ts";
import { percentDecoded } from "../percentDecoded.ts";
import type { KnowledgeLintReport } from "./records.ts";

// These patterns limit the length of every part. Otherwise a text of nothing but opening brackets would take minutes to
// search.
/**
 * Matches "[[Title#section|label]]". The first group is the title, the second one the rest. In a table, a backslash
 * stands before the "|".
 */
export const WIKI_LINK = /\[\[([^\]|#]{1,300}?)((?:#[^\]|]{0,1000})?(?:\\?\|[^\]]{0,1000})?)\]\]/g;
const CODE = /```[\s\S]*?```|`[^`\n]+`/g;
const PAGE_LINK = /\[[^\]]{0,1000}\]\(([^)#]{1,2000}\.md)(?:#[^)]{0,1000})?\)/gi;

export function isWebTarget(target: string): boolean {
  return /^([a-z][a-z0-9+.-]*:|\/\/)/i.test(target);
}

/** Encodes a path as the target of a Markdown link. A parenthesis in the path would otherwise end the target. */
export function encodeLinkTarget(path: string): string {
  return encodeURIComponent(path.toWellFormed())
    .replaceAll("%2F", "/")
    .replaceAll("(", "%28")
    .replaceAll(")", "%29");
}

export function escapeLinkText(text: string): string {
  return text.replace(/[\\`*_[\]<>]/g, "\\$&");
}

/** The path that a link leads to: from the root when it begins with "/", else from the folder of its page. */
export function resolveKnowledgeLink(currentPage: string, target: string): string {
  const segments = target.startsWith("/") ? [] : currentPage.split("/").slice(0, -1);
  for (const segment of target.split("/")) {
    if (segment === "..") segments.pop();
    else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  return segments.join("/");
}

/** Removes code from Markdown, since nothing inside of code is a link. */
export function withoutCode(text: string): string {
  return text.includes("`") ? text.replace(CODE, " ") : text;
}

/**
 * Makes a link's pattern match code as well, with empty groups. So a caller that replaces links can leave code as it
 * is.
 */
export function orCode(link: RegExp): RegExp {
  return new RegExp(`${CODE.source}|${link.source}`, "g");
}

/** The paths of the pages by their titles. A page's title is the name of its file. */
export function pathsByTitle(pages: readonly { path: string }[]): ReadonlyMap<string, string> {
  return new Map(pages.map(({ path }) => [baseName(path).slice(0, -".md".length), path]));
}

/**
 * Turns links such as "[[Title]]", which Markdown does not know, into Markdown links. A link to a page that does not
 * exist stays as it is.
 */
export function withWikiLinks(
  text: string,
  currentPath: string,
  paths: ReturnType<typeof pathsByTitle>,
): string {
  const toRoot = "../".repeat(currentPath.split("/").length - 1);
  return text.replace(orCode(WIKI_LINK), (written, title: string | undefined, rest: string) => {
    const name = title?.trim() ?? "";
    const path = paths.get(name);
    if (!path) return written;
    const label = /\|(.+)/s.exec(rest)?.[1] ?? name;
    return `[${escapeLinkText(label)}](${toRoot}${encodeLinkTarget(path)})`;
  });
}

/** The Markdown links of a page to other pages: each as it is written, and where it leads. */
function markdownPageLinks(page: string, content: string): { target: string; path: string }[] {
  return (
    [...content.matchAll(PAGE_LINK)]
      .map(([, target = ""]) => target)
      .filter((target) => !isWebTarget(target))
      .map((target) => ({
        target,
        path: resolveKnowledgeLink(page, percentDecoded(target).replace(/^knowledge\//, "")),
      }))
      // A link into an internal folder, whose name begins with a dot, names the source of a statement and not a page.
      .filter(({ path }) => path !== page && !path.startsWith("."))
  );
}

/** Counts the Markdown links between these pages, and finds links that lead nowhere and pages without any link. */
export function surveyPageLinks(
  pages: readonly { path: string; content: string }[],
): Pick<KnowledgeLintReport, "linkCount" | "orphanPages" | "brokenLinks"> {
  const paths = new Set(pages.map(({ path }) => path));
  const linked = new Set<string>();
  const brokenLinks: KnowledgeLintReport["brokenLinks"] = [];
  let linkCount = 0;
  for (const page of pages) {
    for (const { target, path } of markdownPageLinks(page.path, page.content)) {
      if (paths.has(path)) {
        linked.add(page.path).add(path);
        linkCount++;
      } else brokenLinks.push({ page: page.path, target });
    }
  }
  const orphanPages = paths.size > 1 ? [...paths].filter((path) => !linked.has(path)) : [];
  return { linkCount, orphanPages, brokenLinks };
}
