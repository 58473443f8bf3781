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

/** Google refuses a call of its newer models without a signature, unless it carries this one. */
const SIGNATURE_OF_OTHERS = "skip_thought_signature_validator";

export function chatMessages(model: Model, { systemPrompt, messages }: ModelContext): ChatMessage[] {
  const conversation = withImagesAfterResults(conversationFor(model, messages)).map(
    (message): ChatMessage => {
      if (message.role === "user") return { role: "user", content: userContent(message) };
      if (message.role === "assistant") return assistantMessage(model, message);
      return { role: "tool", tool_call_id: message.toolCallId, content: textOf(message.content) };
    },
  );
  if (!systemPrompt) return conversation;
  const role = model.compat?.supportsDeveloperRole === false ? "system" : "developer";
  return [{ role, content: systemPrompt }, ...conversation];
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

function thinkingMembers(model: Model, content: AssistantMessage["content"]): object {
  const thinking = content.filter((part) => part.type === "thinking").filter((part) => !isInline(part));
  const signature = thinking.at(-1)?.thinkingSignature;
  const isExpected = model.reasoning && model.compat?.thinkingFormat === "deepseek";
  if (signature === "reasoning_content" || isExpected) {
    return { reasoning_content: thinking.map((part) => part.thinking).join("") };
  }
  return signature?.startsWith("[") ? { reasoning_details: JSON.parse(signature) } : {};
}

function toolCall(
  model: Model,
  { id, name, arguments: input, signature }: ToolCallPart,
  index: number,
): object {
  // Of calls made together, only the first one is signed.
  const signed = signature ?? (index === 0 ? SIGNATURE_OF_OTHERS : undefined);
  return {
    id,
    type: "function",
    function: { name, arguments: JSON.stringify(input) },
    ...(model.compat?.signsToolCalls &&
      signed && { extra_content: { google: { thought_signature: signed } } }),
  };
}
