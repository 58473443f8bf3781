import type { Message, RunAgentInput, UserMessage } from "@ag-ui/core";
import type { ContentBlock } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { AssistantHistoryMetadata, RunConfiguration } from "../../../shared/run.ts";
import type { BackendChatMessage, BackendChatRequest } from "../contract/BackendChatRequest.ts";
import { boundExpert, canAnswer } from "./ConversationExecutionStrategyResolver.ts";

/** Converts the protocol's input for a run into the host's own request. */
export class AgUiRunRequestMapper {
  map(input: RunAgentInput): BackendChatRequest {
    const { assistantMessageId, ...configuration } = requireConfiguration(input);
    assertExpertBinding(configuration);
    const userMessage = input.messages.findLast((message) => message.role === "user");
    if (!userMessage) throw new Error("RunAgentInput.messages must contain a user message");
    const systemTexts = input.messages.flatMap((message) =>
      message.role === "system" ? message.content : [],
    );
    return {
      ...configuration,
      autoTitlePending: configuration.autoTitlePending === true,
      conversationId: input.threadId,
      loopId: input.runId,
      messageId: assistantMessageId,
      userMessageId: userMessage.id,
      message: textContent(userMessage),
      history: input.messages.flatMap(toBackendMessage).filter(saysSomething),
      systemInstructions: systemTexts.join("\n\n"),
    };
  }
}

function requireConfiguration({ forwardedProps }: RunAgentInput): RunConfiguration {
  const configuration = Object(Object(forwardedProps).tavo) as Partial<RunConfiguration>;
  if (!configuration.assistantMessageId || !configuration.model) {
    throw new Error("forwardedProps.tavo is incomplete");
  }
  if (!configuration.provider?.id) throw new Error("forwardedProps.tavo.provider.id is required");
  return configuration as RunConfiguration;
}

function assertExpertBinding({ executionMode, agents }: Pick<RunConfiguration, "executionMode" | "agents">) {
  const binding = boundExpert(executionMode, agents);
  if (!binding || (binding.expert && canAnswer(binding.expert))) return;
  throw new Error(`forwardedProps.tavo bound expert is missing its systemPrompt: ${binding.name}`);
}

function toBackendMessage(message: Message): BackendChatMessage | [] {
  const { id } = message;
  if (message.role === "user") return { id, role: "user", content: toBackendUserContent(message) };
  if (message.role !== "assistant") return [];
  return { id, role: "assistant", content: message.content ?? "", ...assistantHistoryMetadata(message) };
}

function saysSomething(message: BackendChatMessage): boolean {
  const hasReasoning = message.role === "assistant" && message.responsesReasoningItems !== undefined;
  return hasReasoning || typeof message.content !== "string" || message.content.trim() !== "";
}

function textContent({ content }: UserMessage): string {
  if (typeof content === "string") return content;
  return content.map((part) => (part.type === "text" ? part.text : "")).join("");
}

function toBackendUserContent({ content }: UserMessage): string | ContentBlock[] {
  if (typeof content === "string") return content;
  return content.flatMap((part): ContentBlock | [] => {
    if (part.type === "text") return { type: "text", text: part.text };
    if ((part.type !== "image" && part.type !== "document") || part.source.type !== "data") return [];
    const { mimeType, value } = part.source;
    const filePath = sessionAttachmentPath(part.metadata);
    return {
      type: part.type,
      source: { type: "base64", media_type: mimeType || usualTypes[part.type], data: value },
      ...(filePath && { filePath }),
    };
  });
}

const usualTypes = { image: "image/png", document: "application/octet-stream" };

function sessionAttachmentPath(metadata: unknown): string | undefined {
  const { filePath } = Object(metadata);
  return typeof filePath === "string" && filePath.trim() ? filePath : undefined;
}

/** The model's reasoning behind an earlier answer, if the page has sent it along. */
function assistantHistoryMetadata({
  encryptedValue,
}: {
  encryptedValue?: string;
}): AssistantHistoryMetadata["tavo"] {
  const { thinking, responsesReasoningItems } = Object(parsed(encryptedValue).tavo);
  const items = Array.isArray(responsesReasoningItems) ? responsesReasoningItems.filter(isRecord) : [];
  return {
    ...(typeof thinking === "string" && { thinking }),
    ...(items.length > 0 && { responsesReasoningItems: items }),
  };
}

function parsed(text = ""): Record<string, unknown> {
  try {
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}
