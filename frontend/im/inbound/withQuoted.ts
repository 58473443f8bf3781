const QUOTED = "【引用消息】";

/**
 * Puts the quoted message that somebody has answered before his own words, so that the agent knows what he refers to.
 * If `quoted` is empty, a note says that it can't be read. If it is undefined, he has answered none, and `text` stays
 * as it is.
 */
export function withQuoted(quoted: string | undefined, text: string): string {
  if (quoted === undefined) return text;
  const shown = quoted.trim().replace(/\s*\n\s*/g, "\n") || "（内容无法读取）";
  return `${QUOTED}${shown}\n\n${text}`;
}
