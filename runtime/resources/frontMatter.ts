import { parse } from "yaml";

/** Splits a Markdown file into the YAML record at its head and the text after it. */
export function readFrontMatter(text: string): { attributes: Record<string, unknown>; body: string } {
  const [whole, head] = /^\uFEFF?---\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)/s.exec(text) ?? [];
  if (whole === undefined || head === undefined) return { attributes: {}, body: text };
  return { attributes: Object(parse(head)), body: text.slice(whole.length) };
}
