import {
  type AssistantMessage,
  EMPTY_USAGE,
  type Message,
  type Model,
  type ThinkingPart,
} from "../../../runtime/models/types.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { ResponsesReasoningItem } from "../../../shared/run.ts";
import type { BackendChatMessage } from "../contract/BackendChatRequest.ts";
import { backendUserContent } from "./userImages.ts";

type BackendAssistantMessage = Extract<BackendChatMessage, { role: "assistant" }>;

/**
 * Converts a conversation's history for a new agent session, with one message for each entry. If the last entry is not
 * the user's, `fallbackMessage` is added as his message.
 */
export function backendHistoryToRuntimeMessages(
  history: readonly BackendChatMessage[],
  fallbackMessage: string,
  model: Model,
): Message[] {
  const supportsVision = model.input.includes("image");
  const messages: Message[] = [];
  for (const entry of history) {
    if (entry.role === "assistant") messages.push(historyAssistantMessage(entry, model));
    else {
      const content = backendUserContent(entry.content, supportsVision);
      messages.push({ role: "user", content, timestamp: Date.now() });
    }
  }
  if (messages.at(-1)?.role !== "user") {
    messages.push({ role: "user", content: fallbackMessage, timestamp: Date.now() });
  }
  return messages;
}

function historyAssistantMessage(entry: BackendAssistantMessage, model: Model): AssistantMessage {
  return {
    role: "assistant",
    content: [...reasoningParts(entry, model), { type: "text", text: entry.content }],
    api: model.api,
    provider: model.provider,
    model: model.id,
    usage: EMPTY_USAGE,
    stopReason: "stop",
    timestamp: Date.now(),
  };
}

/** The model's reasoning from an earlier answer. Only the Responses API accepts it again. */
function reasoningParts(
  { thinking = "", responsesReasoningItems = [] }: BackendAssistantMessage,
  { api }: Model,
): ThinkingPart[] {
  if (!api.includes("responses")) return [];
  return responsesReasoningItems.map((item, index) => ({
    type: "thinking",
    thinking: reasoningItemText(item) || (index === 0 ? thinking : ""),
    thinkingSignature: JSON.stringify(item),
  }));
}

function reasoningItemText({ summary, content }: ResponsesReasoningItem): string {
  return [summary, content].map(joinedTexts).find(Boolean) ?? "";
}

function joinedTexts(parts: unknown): string {
  if (!Array.isArray(parts)) return "";
  const texts = parts.map((part) => (isRecord(part) && typeof part.text === "string" ? part.text : ""));
  return texts.filter(Boolean).join("\n\n");
}
