import { linesOf, markFences } from "../common/markdown.ts";

const FRONTMATTER_LINES = 40;
/** A field, or a line that goes on with the one before. */
const FRONTMATTER_ENTRY = /^(?:\s*$|[^\s:#][^:]*:|\s|- )/;

export interface ParsedDocument {
  /** The whole line, with its "# ". */
  title: string | null;
  /** The quoted lines under the title, where a page names its sources. */
  header: string[];
  body: string[];
}

/** A text that only begins with a line "---", and has no fields below it, stays as it is. */
export function stripFrontmatter(text: string): string {
  const lines = [...linesOf(text.replace(/^\uFEFF/, ""))];
  if (lines[0]?.trim() !== "---") return text;
  const end = lines.slice(0, FRONTMATTER_LINES).findIndex((line, at) => at > 0 && line.trim() === "---");
  const isFrontmatter = end > 0 && lines.slice(1, end).every((line) => FRONTMATTER_ENTRY.test(line));
  return isFrontmatter ? lines.slice(end + 1).join("\n") : text;
}

/** Front matter is left out, and fenced code, too, unless it is asked for. */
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

/** What a source says, without what was written above it when it was stored; white space as single blanks. */
export function sourceBody(text: string, options?: { keepsFences: boolean }): string {
  return parseDocument(text, options).body.join(" ").replace(/\s+/g, " ").trim();
}
