import type { MemoryEntry } from "../../../shared/memory.ts";

const SEPARATOR_LINE = /(?<=^|\n)§[ \t]*(?=\r?\n|$)/;

/**
 * An HTML comment. If "<!--" occurs several times before "-->", the comment begins at the last one: the earlier ones
 * were never closed, and are text.
 */
const COMMENT = /<!--((?:(?!<!--).)*?)-->/gs;
const DATE_KEY = /(?<![\w-])(?:created|last|updated)\s*=/;
const DATE_PAIR = /(?<![\w-])(?:created|last|updated)\s*=\s*[^,\s]*\s*,?\s*/g;
const CREATED = /(?<![\w-])created\s*=\s*(\d[\d-]{6,})/;
const LAST = /(?<![\w-])(?:last|updated)\s*=\s*(\d[\d-]{6,})/;

/** The texts between a file's separator lines, trimmed. Empty ones stay in the list. */
export function splitPieces(fileText: string): string[] {
  return fileText.split(SEPARATOR_LINE).map((piece) => piece.trim());
}

/**
 * A line that begins with "§" gets a blank before it. Otherwise it could be read as the separator between two entries.
 */
export function joinEntries(texts: readonly string[]): string {
  return texts.map((text) => `${text.replace(/(?<=^|\n)§/g, " §")}\n`).join("§\n");
}

/** The text in the form in which it comes back from the file. */
export function storedForm(content: string): string {
  return content.replace(/\r\n?/g, "\n").trim().replaceAll("\n§", "\n §");
}

/** Splits an entry into its content and the dates in its HTML comments. Comments without dates stay in the content. */
export function parseEntryMeta(text: string): MemoryEntry {
  const found: Omit<MemoryEntry, "content"> = {};
  const content = text.replace(COMMENT, (comment, pairs: string) => {
    if (!DATE_KEY.test(pairs)) return comment;
    found.created ??= CREATED.exec(pairs)?.[1];
    found.last ??= LAST.exec(pairs)?.[1];
    found.meta = pairs.replace(DATE_PAIR, "").trim().replace(/,$/, "") || found.meta;
    return "";
  });
  return { content: content.trim(), ...found };
}

export function parseEntries(texts: readonly string[]): MemoryEntry[] {
  return texts.map(parseEntryMeta).filter(({ content }) => content !== "");
}

export function encodeEntry({ content, created, last, meta }: MemoryEntry, today: string): string {
  return `${content} <!-- created=${created || today}, last=${last || today}${meta ? `, ${meta}` : ""} -->`;
}

/** A lesson's content begins with its tag in square brackets. */
export function splitLessonTag(content: string): { tag: string | undefined; text: string } {
  const [whole = "", tag] = /^\[([^\]]+)\]\s*/.exec(content) ?? [];
  return { tag, text: content.slice(whole.length) };
}

/** Entries are dated in UTC. */
export function entryDate(): string {
  return new Date().toISOString().slice(0, 10);
}

/**
 * Sorts by the day of the last change, the newest first. Within one day, what stands later in the file counts as newer.
 */
export function newestFirst<Entry extends Pick<MemoryEntry, "created" | "last">>(
  entries: readonly Entry[],
): Entry[] {
  const dayOf = ({ last, created }: Entry) => last ?? created ?? "";
  return entries.toReversed().sort((a, b) => Number(dayOf(a) < dayOf(b)) - Number(dayOf(a) > dayOf(b)));
}
