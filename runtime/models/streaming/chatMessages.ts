import type {
  AssistantMessage,
  Model,
  ModelContext,
  ThinkingPart,
  ToolCallPart,
  UserMessage,
} from "../types.ts";
import { conversationFor, textOf, withImagesAfterResults } from "./conversation.ts";
import { THINKING_BEGINS, THINKING_ENDS } from "./InlineThinking.ts";

export type ChatMessage = { role: string } & Record<string, unknown>;

/**
 * Google's newer models refuse a tool call without a signature. For calls that other models have made, this value is
 * accepted in its place.
 */
const SIGNATURE_OF_OTHERS = "skip_thought_signature_validator";

export function chatMessages(model: Model, { systemPrompt, messages }: ModelContext): ChatMessage[] {
  const conversation = withImagesAfterResults(conversationFor(model, messages)).map(
    (message): ChatMessage => {
      if (message.role === "user") return { role: "user", content: userContent(message) };
      if (message.role === "assistant") return assistantMessage(model, message);
      return { role: "tool", tool_call_id: message.toolCallId, content: textOf(message.content) };
    },
  );
  const role = model.compat?.supportsDeveloperRole === false ? "system" : "developer";
  const spoken = model.compat?.answersResults ? withAnsweredResults(conversation) : conversation;
  return systemPrompt ? [{ role, content: systemPrompt }, ...spoken] : spoken;
}

/**
 * Puts a short answer between a tool result and a user message, because Mistral refuses one directly after the other.
 * That also happens with a tool's pictures, which are sent as a user message.
 */
function withAnsweredResults(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.flatMap((message, position) =>
    message.role === "user" && messages[position - 1]?.role === "tool"
      ? [{ role: "assistant", content: "OK." }, message]
      : message,
  );
}

/**
 * Marks where the server should end a cached part: after the instructions, which include the tools, and after the whole
 * conversation so far. The next request will begin with the same text.
 */
export function withCacheMarks(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.map((message, position) => {
    const { content } = message;
    if ((position > 0 && position < messages.length - 1) || !content) return message;
    const parts = typeof content === "string" ? [{ type: "text", text: content }] : (content as object[]);
    const marked = { ...parts.at(-1), cache_control: { type: "ephemeral" } };
    return { ...message, content: [...parts.slice(0, -1), marked] };
  });
}

function userContent({ content }: UserMessage): unknown {
  if (typeof content === "string") return content;
  return content.map((part) =>
    part.type === "text"
      ? { type: "text", text: part.text }
      : { type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } },
  );
}

function assistantMessage(model: Model, { content }: AssistantMessage): ChatMessage {
  const text = content.map((part) => {
    if (part.type === "text") return part.text;
    return part.type === "thinking" && isInline(part)
      ? `${THINKING_BEGINS}\n${part.thinking}${THINKING_ENDS}\n\n`
      : "";
  });
  const calls = content.filter((part) => part.type === "toolCall");
  return {
    role: "assistant",
    content: text.join("") || null,
    ...thinkingMembers(model, content),
    ...(calls.length > 0 && { tool_calls: calls.map((call, index) => toolCall(model, call, index)) }),
  };
}

function isInline({ thinkingSignature }: ThinkingPart): boolean {
  return thinkingSignature === THINKING_BEGINS;
}

function thinkingMembers({ compat = {} }: Model, content: AssistantMessage["content"]): object {
  const thinking = content.filter((part) => part.type === "thinking").filter((part) => !isInline(part));
  const signature = thinking.at(-1)?.thinkingSignature;
  if (signature === "reasoning_content" || compat.wantsThoughtsBack) {
    // A blank if there are no thoughts: some vendors treat an empty text like a missing member.
    return { reasoning_content: thinking.map((part) => part.thinking).join("") || " " };
  }
  if (signature?.startsWith("[")) return { reasoning_details: JSON.parse(signature) };
  const call = content.find((part) => part.type === "toolCall");
  if (compat.signsToolCalls !== "openrouter" || !call) return {};
  const form = { type: "reasoning.encrypted", format: "google-gemini-v1", index: 0 };
  return { reasoning_details: [{ ...form, id: call.id, data: SIGNATURE_OF_OTHERS }] };
}

function toolCall(
  model: Model,
  { id, name, arguments: input, signature }: ToolCallPart,
  index: number,
): object {
  // Google signs only the first of several calls made together.
  const mustBeSigned = model.compat?.signsToolCalls === "google" && index === 0;
  const signed = signature ?? (mustBeSigned ? SIGNATURE_OF_OTHERS : undefined);
  return {
    id,
    type: "function",
    function: { name, arguments: JSON.stringify(input) },
    ...(signed && { extra_content: { google: { thought_signature: signed } } }),
  };
}
