import {
  type AssistantMessage,
  EMPTY_USAGE,
  type ImagePart,
  type Message,
  type Model,
  type TextPart,
  type ThinkingPart,
} from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import type { ResponsesReasoningItem } from "../../../shared/run.ts";
import { type AssistantTurn, normalizeMessages, type UserBlock } from "./conversationTurns.ts";

function toRuntimeUserContent(blocks: readonly UserBlock[]): string | (TextPart | ImagePart)[] {
  const parts = blocks.map((block): TextPart | ImagePart => {
    if (block.type === "text") return block;
    if (block.type === "image") return { type: "image", mimeType: block.mediaType, data: block.data };
    return { type: "text", text: `[附件文档：${block.mediaType}，当前文本模型调用不直接展开该二进制内容]` };
  });
  const [first] = parts;
  return parts.length === 1 && first?.type === "text" ? first.text : parts;
}

/** Turns a chat's messages into the form that the runtime needs to call a model. */
export function historyToRuntimeMessages(
  messages: readonly ChatMessage[],
  model: Model,
  supportsVision: boolean,
): Message[] {
  const timestamp = Date.now();
  return normalizeMessages(messages, { supportsVision, dropEmptyTurns: true }).flatMap((turn): Message[] => {
    if (turn.role === "user")
      return [{ role: "user", content: toRuntimeUserContent(turn.blocks), timestamp }];
    const results = turn.toolCalls.map(({ id, name, result, resultImages, isError }): Message => {
      const images = resultImages.map(
        ({ mediaType, data }): ImagePart => ({ type: "image", mimeType: mediaType, data }),
      );
      const content = [{ type: "text" as const, text: result }, ...images];
      return { role: "toolResult", toolCallId: id, toolName: name, content, isError, timestamp };
    });
    return [assistantMessage(turn, model, timestamp), ...results];
  });
}

function assistantMessage(turn: AssistantTurn, model: Model, timestamp: number): AssistantMessage {
  const { text, toolCalls } = turn;
  return {
    role: "assistant",
    content: [
      ...thinkingParts(turn, model),
      ...(text ? [{ type: "text" as const, text }] : []),
      ...toolCalls.map(({ id, name, input }) => ({ type: "toolCall" as const, id, name, arguments: input })),
    ],
    api: model.api,
    provider: model.provider,
    model: model.id,
    usage: EMPTY_USAGE,
    stopReason: toolCalls.length > 0 ? "toolUse" : "stop",
    timestamp,
  };
}

function thinkingParts({ thinking, reasoningItems }: AssistantTurn, model: Model): ThinkingPart[] {
  if (reasoningItems && model.api.includes("responses")) {
    return reasoningItems.map((item) => ({
      type: "thinking",
      thinking: summaryOf(item) || thinking || "",
      thinkingSignature: JSON.stringify(item),
    }));
  }
  return thinking ? [{ type: "thinking", thinking }] : [];
}

function summaryOf({ summary }: ResponsesReasoningItem): string {
  const parts: unknown[] = Array.isArray(summary) ? summary : [];
  const texts = parts.map((part) => (part as { text?: unknown } | null)?.text);
  return texts.filter((text) => typeof text === "string" && text).join("\n\n");
}
