import type { Message, Model, ToolDefinition } from "../models/types.ts";
import { modelMessages } from "./modelMessages.ts";
import type { RecordedMessage, SessionHistory } from "./SessionHistory.ts";

/** What providers count for a picture of ordinary size. */
const IMAGE_TOKENS = 1_600;

/** Tokens that a request leaves free for the answer, unless the model cannot write that many. */
const ANSWER_TOKENS = 16_384;

/** A rough count, rather too high than too low for English and Chinese. */
export function textTokens(text: string): number {
  return Math.ceil(Buffer.byteLength(text) / 3.5);
}

export function messageTokens({ content }: Message): number {
  if (typeof content === "string") return textTokens(content);
  let sum = 0;
  for (const part of content) {
    if (part.type === "image") sum += IMAGE_TOKENS;
    else if (part.type === "text") sum += textTokens(part.text);
    else if (part.type === "thinking") sum += textTokens(part.thinking);
    else sum += textTokens(part.name + JSON.stringify(part.arguments));
  }
  return sum;
}

/**
 * Remembers the count for each set of tools: their definitions are long, and every turn needs the count several times.
 */
const toolTokens = new WeakMap<readonly ToolDefinition[], number>();

export function instructionTokens(systemPrompt: string, tools: readonly ToolDefinition[]): number {
  let known = toolTokens.get(tools);
  if (known === undefined) {
    const definitions = tools.map(({ name, description, parameters }) => ({ name, description, parameters }));
    known = textTokens(JSON.stringify(definitions));
    toolTokens.set(tools, known);
  }
  return textTokens(systemPrompt) + known;
}

/**
 * The size of the next request: what the provider counted for the last answer and what has come since. Without a
 * count that still holds, an estimate.
 */
export function requestTokens(history: SessionHistory, instructions: number): number {
  const messages = history.sinceRebuild;
  const last = messages.findLastIndex(({ message }) => countedTokens(message) > 0);
  const counted = messages[last];
  if (counted) return countedTokens(counted.message) + sumOf(messages.slice(last + 1));
  return modelMessages(history.remembered).reduce(
    (sum, message) => sum + messageTokens(message),
    instructions,
  );
}

/** The most tokens that a request may have, if the answer is to find enough room. */
export function requestLimit({ maxTokens }: Model, contextWindow: number): number {
  return contextWindow - Math.min(maxTokens, ANSWER_TOKENS, Math.floor(contextWindow / 4));
}

/**
 * The limit to set for the answer, given the room that the request seems to leave. It does not exceed that room,
 * because some providers refuse a request if the answer might not fit. Of a large room, a part stays free: pictures or
 * price lists may have more tokens than we estimate.
 */
export function answerLimit({ maxTokens }: Model, room: number): number {
  const safe = Math.max(Math.min(room, ANSWER_TOKENS), Math.floor(room / 2));
  return Math.max(1, Math.min(maxTokens, safe));
}

function countedTokens(message: Message): number {
  return message.role === "assistant" ? message.usage.totalTokens : 0;
}

export function sumOf(messages: readonly RecordedMessage[]): number {
  return messages.reduce((sum, { message }) => sum + messageTokens(message), 0);
}
