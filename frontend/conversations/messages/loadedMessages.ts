import type { ChatAssistantMessage, ChatMessage } from "../../../shared/conversation.ts";
import { cancelMarker, hasRunningArtifacts, settled } from "./settling.ts";
import { withFinalText } from "./timeline.ts";

/** Stored messages as a page may show them: what a crash left running has ended, and says so. */
export function sanitizeLoadedMessages(messages: ChatMessage[]): ChatMessage[] {
  return messages.map(sanitizeLoadedMessage).filter(showsSomething);
}

function sanitizeLoadedMessage(message: ChatMessage): ChatMessage {
  const ended = settled(message, ({ result = cancelMarker() }) => ({ result, isError: true }));
  if (!hasRunningArtifacts(message) || ended.role !== "assistant") return ended;
  // Nobody knows when that was.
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

/** What an answer says without the explanation of its failure, with which its text ends. */
export function withoutExplanation(text: string, { termination }: ChatAssistantMessage): string {
  const ending = termination?.explanation;
  return ending && text.endsWith(ending) ? text.slice(0, -ending.length).trimEnd() : text;
}

/** The stored history with the newer state of whatever is in memory, which may hold further messages. */
export function reconcileMessages(persisted: ChatMessage[], recent: ChatMessage[]): ChatMessage[] {
  const newest = new Map(recent.map((message) => [message.id, message]));
  const known = persisted.map((message) => {
    const inMemory = newest.get(message.id);
    newest.delete(message.id);
    return inMemory ?? message;
  });
  return [...known, ...newest.values()];
}
