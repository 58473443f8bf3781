const QUOTED = "【引用消息】";

/**
 * Puts what a message answers before its words, in one paragraph. An empty quotation is one that can't be read; without
 * any the words stay as they are.
 */
export function withQuoted(quoted: string | undefined, text: string): string {
  if (quoted === undefined) return text;
  const shown = quoted.trim().replace(/\s*\n\s*/g, "\n") || "（内容无法读取）";
  return `${QUOTED}${shown}\n\n${text}`;
}

/** The same the other way round. */
export function splitQuoted(text: string): { quoted?: string; words: string } {
  const end = text.indexOf("\n\n");
  if (!text.startsWith(QUOTED) || end < 0) return { words: text };
  return { quoted: text.slice(QUOTED.length, end), words: text.slice(end + 2) };
}
