/*
 * Joins a message's text blocks with line breaks; empty ones add no blank line.
 */
import type { ChatMessage } from "../../shared/conversation.ts";

export function textIn({ content }: Pick<ChatMessage, "content">): string {
  if (typeof content === "string") return content;
  return content.flatMap((block) => (block.type === "text" && block.text) || []).join("\n");
}
