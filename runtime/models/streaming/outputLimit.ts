import type { Message, Model, ModelContext } from "../types.ts";

const TOKENS_OF_AN_IMAGE = 1500;
/** Below this an answer is of no use; a request that is still too long must fail by itself. */
const LEAST_OUTPUT = 1024;

/**
 * The output limit that fits beside the input. Many servers refuse a request whose input and limit together exceed
 * the context window, and models often allow an answer as long as the window.
 */
export function outputLimit(model: Model, context: ModelContext, wanted: number): number {
  const room = model.contextWindow - contextTokens(context);
  return Math.min(wanted, Math.max(room, LEAST_OUTPUT));
}

/** The tokens of a request: counted by the vendor up to the last answer, estimated from there on. */
export function contextTokens({ systemPrompt = "", tools, messages }: ModelContext): number {
  const sizes = messages.map(messageTokens);
  const total = (from: number) => sizes.slice(from).reduce((sum, size) => sum + size, 0);
  const estimated = textTokens(systemPrompt + JSON.stringify(tools ?? [])) + total(0);
  const last = messages.findLastIndex(
    (message) => message.role === "assistant" && message.usage.totalTokens > 0,
  );
  const counted = messages[last];
  if (counted?.role !== "assistant") return estimated;
  // The count is from before the history was shortened, if it was.
  return Math.min(counted.usage.totalTokens + total(last + 1), estimated);
}

function messageTokens(message: Message): number {
  if (typeof message.content === "string") return textTokens(message.content);
  return message.content.reduce(
    (sum, part) => sum + (part.type === "image" ? TOKENS_OF_AN_IMAGE : textTokens(JSON.stringify(part))),
    0,
  );
}

/** A token is about three bytes, of Latin text as of Chinese; rather too many than too few. */
function textTokens(text: string): number {
  return Math.ceil(new TextEncoder().encode(text).length / 3);
}
