import { linesOf, markFences } from "../common/markdown.ts";

const FRONTMATTER_LINES = 40;
/** Matches a line of front matter: a field, or the continuation of the line before. */
const FRONTMATTER_ENTRY = /^(?:\s*$|[^\s:#][^:]*:|\s|- )/;

export interface ParsedDocument {
  /** The whole line of the title, including "# ". */
  title: string | null;
  /** The quoted lines (">") under the title, in which a page names its sources. */
  header: string[];
  body: string[];
}

/** Removes the front matter. A text that begins with a line "---" but has no fields below it stays as it is. */
export function stripFrontmatter(text: string): string {
  const lines = [...linesOf(text.replace(/^\uFEFF/, ""))];
  if (lines[0]?.trim() !== "---") return text;
  const end = lines.slice(0, FRONTMATTER_LINES).findIndex((line, at) => at > 0 && line.trim() === "---");
  const isFrontmatter = end > 0 && lines.slice(1, end).every((line) => FRONTMATTER_ENTRY.test(line));
  return isFrontmatter ? lines.slice(end + 1).join("\n") : text;
}

/**
 * Splits a text into title, header and body. Front matter is left out, and so are code blocks unless `keepsFences` is
 * set.
 */
export function parseDocument(text: string, { keepsFences = false } = {}): ParsedDocument {
  const document: ParsedDocument = { title: null, header: [], body: [] };
  let isInHead = false;
  for (const { line, isFenced } of markFences(stripFrontmatter(text))) {
    if (isFenced) {
      isInHead = false;
      if (keepsFences) document.body.push(line);
    } else if (document.title === null && line.startsWith("# ")) {
      document.title = line;
      isInHead = true;
    } else if (isInHead && line.trim().startsWith(">")) document.header.push(line);
    else if (!isInHead || line.trim() !== "" || document.header.length > 0) {
      isInHead = false;
      document.body.push(line);
    }
  }
  return document;
}

/**
 * The text of a source, without the title and header that were put above it when it was stored. All white space becomes
 * single blanks.
 */
export function sourceBody(text: string, options?: { keepsFences: boolean }): string {
  return parseDocument(text, options).body.join(" ").replace(/\s+/g, " ").trim();
}
