import type { ChatAssistantMessage, ChatMessage } from "../../../shared/conversation.ts";
import { cancelMarker, hasRunningArtifacts, settled } from "./settling.ts";
import { withFinalText } from "./timeline.ts";

/** Prepares stored messages for the page. Work that a crash cut off is marked as ended, with the reason "unknown". */
export function sanitizeLoadedMessages(messages: ChatMessage[]): ChatMessage[] {
  return messages.map(sanitizeLoadedMessage).filter(showsSomething);
}

function sanitizeLoadedMessage(message: ChatMessage): ChatMessage {
  const ended = settled(message, ({ result = cancelMarker() }) => ({ result, isError: true }));
  if (!hasRunningArtifacts(message) || ended.role !== "assistant") return ended;
  // `at` is 0 because nobody knows when the run was cut off.
  return { termination: { reason: "unknown", source: "runtime", at: 0 }, ...withFinalText(ended) };
}

export function showsSomething(message: ChatMessage): boolean {
  if (message.role !== "assistant") return true;
  return Boolean(
    textOf(message).trim() ||
      message.toolCalls?.length ||
      message.toolCallsForContext?.length ||
      message.thinking ||
      message.termination,
  );
}

export function textOf({ content }: ChatMessage): string {
  if (typeof content === "string") return content;
  return content.map((block) => (block.type === "text" ? block.text : "")).join("");
}

/** An answer's text without the explanation of its error, which stands at the end of the text. */
export function withoutExplanation(text: string, { termination }: ChatAssistantMessage): string {
  const ending = termination?.explanation;
  return ending && text.endsWith(ending) ? text.slice(0, -ending.length).trimEnd() : text;
}

/** Merges the stored history with the messages in memory. Those are newer, and some may not be stored yet. */
export function reconcileMessages(persisted: ChatMessage[], recent: ChatMessage[]): ChatMessage[] {
  const newest = new Map(recent.map((message) => [message.id, message]));
  const known = persisted.map((message) => {
    const inMemory = newest.get(message.id);
    newest.delete(message.id);
    return inMemory ?? message;
  });
  return [...known, ...newest.values()];
}
