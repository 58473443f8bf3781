import { baseName } from "../../../shared/fileNames.ts";
import { encodeLinkTarget, escapeLinkText, WIKI_LINK } from "../../../shared/knowledge/pageLinks.ts";
import type { ListedDocument } from "../listing.ts";

const FRONTMATTER = /^\uFEFF?---\r?\n(?:[\s\S]*?\r?\n)??---(?:\r?\n|$)/;
const CODE_OR_WIKI_LINK = new RegExp(`\`\`\`[\\s\\S]*?\`\`\`|\`[^\`\\n]+\`|${WIKI_LINK.source}`, "g");

/** Without the front matter, and without the heading that the reader shows above the text anyway. */
export function stripDuplicateTitle(content: string, title: string): string {
  const text = content.replace(FRONTMATTER, "");
  const [heading = "", headingText] = /^\s*#[ \t]+(.*)\r?\n?(?:\r?\n)?/.exec(text) ?? [];
  return headingText?.trim().toLowerCase() === title.trim().toLowerCase() ? text.slice(heading.length) : text;
}

/** The wiki's pages link to each other as "[[Title]]", which Markdown does not know. A dead link stays as it is. */
export function withWikiLinks(text: string, currentPath: string, pages: readonly ListedDocument[]): string {
  const toRoot = "../".repeat(currentPath.split("/").length - 1);
  const paths = new Map(pages.map(({ path }) => [baseName(path).slice(0, -".md".length), path]));
  return text.replace(CODE_OR_WIKI_LINK, (written, title: string | undefined, rest: string) => {
    // In a table the bar before the label is escaped.
    const name = title?.replace(/\\$/, "").trim() ?? "";
    const path = paths.get(name);
    if (!path) return written;
    const label = /\|(.+)/s.exec(rest)?.[1] ?? name;
    return `[${escapeLinkText(label)}](${toRoot}${encodeLinkTarget(path)})`;
  });
}

/** The vault's own files tell times in UTC. */
export function withLocalTimes(text: string, locale: string): string {
  return text.replace(/\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g, (time) =>
    new Date(time).toLocaleString(locale, { dateStyle: "medium", timeStyle: "short" }),
  );
}
