/*
 * Reduces the newest message to one plain line: its own text first, else the last text or
 * commentary of an assistant's timeline, then stripped of Markdown.
 */
import type { ChatMessage } from "../../../shared/conversation.ts";
import { tablesAsLines } from "../../messages/markdown/tablesAsLines.ts";

/** The text of the last message in one line; empty if it has none. */
export function latestMessageLine(messages: readonly ChatMessage[] | null): string {
  const message = messages?.at(-1);
  if (!message) return "";
  const { content } = message;
  const text =
    typeof content === "string"
      ? content
      : content.flatMap((part) => (part.type === "text" ? part.text : [])).join(" ");
  const timeline = message.role === "assistant" ? (message.timeline ?? []) : [];
  const spoken = timeline.flatMap((part) =>
    part.type === "text" || part.type === "commentary" ? part.content : [],
  );
  return toSingleLine(text || (spoken.at(-1) ?? ""));
}

/**
 * Fenced blocks go first, or the inline code pattern would pair their backticks. Line breaks
 * collapse last, since tables and the heading pattern depend on lines.
 */
function toSingleLine(markdown: string): string {
  return tablesAsLines(markdown.replace(/```[\s\S]*?```/g, " "))
    .replace(/`([^`]*)`/g, "$1")
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^#{1,6} +/gm, "")
    .replace(/\*\*|__/g, "")
    .replace(/\s+/g, " ")
    .trim();
}
