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
