import { withoutMarkers } from "./attachmentMarkers.ts";

/** A cited mail, page or folder at the beginning of a message, before the user's own words. */
const BLOCK = /^【引用(邮件|知识库文档|知识库目录)】\n(?:主题|标题)：(.*)\n(?:.+\n)+\n/;

/** A cited mail, page or folder anywhere in a message: the user can put words before it when he edits the message. */
const ANY_BLOCK = /【引用(?:邮件|知识库文档|知识库目录)】\n(?:主题|标题)：.*(?:\n.+)*/g;

const KINDS: Record<string, Citation["kind"]> = {
  邮件: "mail",
  知识库文档: "page",
  知识库目录: "folder",
};

/**
 * What a window in Chinese asks the agent when the user cites a mail and types nothing. Older versions sent it from any
 * window.
 */
export const MAIL_ORDER = "请读取并处理这封邮件：先概括来信要点和待办，再起草合适回复；仅在我确认后发送。";

export interface Citation {
  kind: "mail" | "page" | "folder";
  /** For a mail, its subject. */
  title: string;
}

/**
 * Writes a citation. It may hold a stranger's words, such as the subject of his mail. Without line breaks, these can't
 * end the citation and go on as the user's own words; without attachment markers, they can't attach a file.
 */
export function citationBlock(lines: readonly string[]): string {
  return lines.map((line) => withoutMarkers(line.replace(/[\n\r\u2028\u2029]+/g, " "))).join("\n");
}

/** Overwrites the citations in a message with blanks, so that every other character keeps its position. */
export function maskCitations(message: string): string {
  return message.replace(ANY_BLOCK, (block) => " ".repeat(block.length));
}

/** What the user typed, and what he cited. */
export function splitCitations(message: string): { text: string; citations: Citation[] } {
  const citations: Citation[] = [];
  let text = message;
  for (let block = BLOCK.exec(text); block; block = BLOCK.exec(text)) {
    const [whole, heading = "", title = ""] = block;
    citations.push({ kind: KINDS[heading] ?? "page", title });
    text = text.slice(whole.length);
  }
  return { text, citations };
}
