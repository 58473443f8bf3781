import type { Message, UserMessage } from "../models/types.ts";
import type { RememberedMessages } from "./SessionHistory.ts";

const SUMMARY_INTRODUCTION =
  "The conversation so far was longer than what you can read at once. This summary stands for its older part:";

/**
 * The messages of the next request. User messages in a row are joined into one, because some providers want user and
 * assistant to alternate.
 */
export function modelMessages({ summary, prompt, recent }: RememberedMessages): Message[] {
  const messages: Message[] = [];
  const add = (message: Message) => {
    const last = messages.at(-1);
    if (message.role === "user" && last?.role === "user") messages.splice(-1, 1, joined(last, message));
    else if (message.role !== "assistant" || saysSomething(message)) messages.push(message);
  };
  if (summary) {
    const content = `${SUMMARY_INTRODUCTION}\n\n<summary>\n${summary}\n</summary>`;
    add({ role: "user", content, timestamp: 0 });
  }
  if (prompt) add(prompt);
  for (const { message } of recent) add(message);
  return messages;
}

function joined(first: UserMessage, second: UserMessage): UserMessage {
  return { ...second, content: [...partsOf(first), ...partsOf(second)] };
}

function partsOf({ content }: UserMessage) {
  return typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
}

/**
 * Whether an answer has text or a tool call. Providers refuse a request that contains an empty answer, or one with
 * nothing but thoughts.
 */
export function saysSomething(message: Extract<Message, { role: "assistant" }>): boolean {
  return message.content.some(
    (part) => part.type === "toolCall" || (part.type === "text" && part.text.trim() !== ""),
  );
}
