import { stringify } from "yaml";
import { Failure } from "../../../shared/failures/Failure.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { PAGE_STATUSES, type PageStatus, type WikiPage } from "../../../shared/knowledge/wiki.ts";
import { readYaml } from "../../../shared/readYaml.ts";
import { firstHeading, withoutMarkdownEnding } from "../common/markdown.ts";
import { readPlainYaml } from "./readPlainYaml.ts";

export type Frontmatter = Record<string, unknown>;

const OPENING = /^\uFEFF?---\r?\n/;
/** The line that ends the front matter, with the empty line after it. */
const CLOSING = /(?<=^|\n)---(?:\r?\n(?:\r?\n)?|$)/;

/** Returns undefined unless the text begins with front matter that has an end. */
export function splitFrontmatter(raw: string): { yaml: string; body: string } | undefined {
  const opening = OPENING.exec(raw);
  const rest = opening ? raw.slice(opening[0].length) : "";
  const closing = CLOSING.exec(rest);
  if (!closing) return undefined;
  return { yaml: rest.slice(0, closing.index), body: rest.slice(closing.index + closing[0].length) };
}

/** `source` names the text in error messages. */
export function parseFrontmatter(raw: string, source = "Wiki 页面"): { fields: Frontmatter; body: string } {
  if (!OPENING.test(raw)) return { fields: {}, body: raw.replace(/^\uFEFF/, "") };
  const parts = splitFrontmatter(raw);
  if (!parts) throw new Failure("knowledge.frontMatterOpen", { source });
  const fields = readPlainYaml(parts.yaml) ?? readYaml(parts.yaml);
  if (!isRecord(fields)) throw new Failure("knowledge.frontMatterUnreadable", { source });
  return { fields, body: parts.body };
}

export function stringifyFrontmatter(fields: Frontmatter, body: string): string {
  const yaml = stringify(fields, { schema: "core", lineWidth: 0, aliasDuplicateObjects: false });
  return `---\n${yaml.trimEnd()}\n---\n\n${body.trim()}\n`;
}

export function requiredText(fields: Frontmatter, name: string, source: string): string {
  const value = fields[name];
  if (typeof value !== "string") throw new Failure("knowledge.fieldMissing", { source, name });
  return value;
}

export function isPageStatus(value: unknown): value is PageStatus {
  return PAGE_STATUSES.some((status) => status === value);
}

/**
 * Reads a list of texts from front matter. Written by hand, a single text may stand there without a list, and YAML
 * reads the tag 2026 as a number.
 */
export function listedTexts(value: unknown): string[] {
  return [value ?? []].flat().flatMap((item) => (typeof item === "object" ? [] : String(item)));
}

export function toPage(path: string, raw: string): WikiPage {
  const { fields, body } = parseFrontmatter(raw, path);
  const text = (name: string) => requiredText(fields, name, path);
  const [title, type, status] = [text("title"), text("type"), text("status")];
  const [summary, created, updated] = [text("summary"), text("created"), text("updated")];
  if (!isPageStatus(status)) throw new Failure("knowledge.statusUnknown", { source: path });
  const folder = path.slice(0, Math.max(path.indexOf("/"), 0));
  return {
    path,
    title,
    // Where the file system ignores letter case, a page may lie in a folder that is spelled differently from its
    // `type`. The folder's spelling counts.
    type: type.toLowerCase() === folder.toLowerCase() ? folder : type,
    status,
    summary,
    created,
    updated,
    tags: listedTexts(fields.tags),
    sources: listedTexts(fields.sources),
    related: listedTexts(fields.related),
    content: body,
    frontmatter: fields,
  };
}

/** The name under which lists show a file, whether or not it is a valid page. */
export function displayTitle(path: string, raw: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  return firstHeading(splitFrontmatter(raw)?.body ?? raw) ?? withoutMarkdownEnding(name);
}

/** Whether this is a page of the older tools that holds the text of an imported document. */
export function standsForDocument(raw: string): boolean {
  return /^kind: source$/m.test(splitFrontmatter(raw)?.yaml ?? "");
}
