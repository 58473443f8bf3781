import type { AssistantMessage, ContentPart, Message, UserMessage } from "@ag-ui/core";
import type {
  ChatAssistantMessage,
  ChatMessage,
  ChatUserMessage,
  ContentBlock,
} from "../../../shared/conversation.ts";
import type { AssistantHistoryMetadata } from "../../../shared/run.ts";
import { textOf, withoutExplanation } from "../../conversations/messages/loadedMessages.ts";

/**
 * Id of the message that sums up older ones. The model gets it even if it is marked `isSystem`, or older than `limit`
 * allows.
 */
const WORKING_SUMMARY_ID = "conversation-context-summary";

export interface CurrentTurn {
  currentUserMessageId: string;
  /** What the model reads in place of the text of the user's new message. */
  currentUserText: string;
}

export interface ConversationMapping extends CurrentTurn {
  systemPrompt?: string;
  /** How many of the newest messages to send; all when absent. */
  limit?: number;
}

/** Turns chat messages into those of a run input. */
export class AgUiMessageMapper {
  mapConversation(messages: ChatMessage[], options: ConversationMapping): Message[] {
    const { currentUserMessageId, currentUserText, systemPrompt, limit } = options;
    const summary = messages.find(({ id }) => id === WORKING_SUMMARY_ID);
    const eligible = messages.filter(
      (message) =>
        message !== summary && !message.isSystem && !(message.role === "assistant" && message.isStreaming),
    );
    const recent = limit === undefined ? eligible : limit > 0 ? eligible.slice(-limit) : [];
    const mapped = [...(summary ? [summary] : []), ...recent].flatMap((message) =>
      mapMessage(message, message.id === currentUserMessageId ? currentUserText : undefined),
    );
    if (!mapped.some(({ id, role }) => role === "user" && id === currentUserMessageId)) {
      mapped.push({ id: currentUserMessageId, role: "user", content: currentUserText });
    }
    return systemPrompt?.trim()
      ? [{ id: `system:${currentUserMessageId}`, role: "system", content: systemPrompt }, ...mapped]
      : mapped;
  }

  /** The user's new message alone, for when the host remembers the rest of the conversation. */
  mapCurrentTurn(
    message: ChatMessage,
    { currentUserText }: Pick<CurrentTurn, "currentUserText">,
  ): [UserMessage] {
    if (message.role !== "user") throw new Error("mapCurrentTurn requires a user message");
    return [userMessage(message, currentUserText)];
  }
}

function mapMessage(message: ChatMessage, replacement: string | undefined): Message[] {
  if (message.role === "user") return [userMessage(message, replacement)];
  const text = textOf(message);
  if (message.role === "assistant") return assistantMessage(message, withoutExplanation(text, message));
  return text.trim() ? [{ id: message.id, role: "system", content: text }] : [];
}

function assistantMessage(
  { id, thinking, responsesReasoningItems }: ChatAssistantMessage,
  content: string,
): AssistantMessage[] {
  if (!content.trim() && !responsesReasoningItems?.length) return [];
  if (!thinking && !responsesReasoningItems?.length) return [{ id, role: "assistant", content }];
  const metadata: AssistantHistoryMetadata = { tavo: { thinking, responsesReasoningItems } };
  return [{ id, role: "assistant", content, encryptedValue: JSON.stringify(metadata) }];
}

function userMessage({ id, content, modelRuntimeContext }: ChatUserMessage, text?: string): UserMessage {
  const said = text === undefined ? content : withText(content, text);
  const context = modelRuntimeContext?.trim()
    ? `\n\n<runtime-context>\n${modelRuntimeContext}\n</runtime-context>`
    : "";
  if (typeof said === "string") return { id, role: "user", content: said + context };
  const parts = said.flatMap(contentPart);
  return { id, role: "user", content: context ? [...parts, { type: "text", text: context }] : parts };
}

function withText(content: ChatMessage["content"], text: string): ChatMessage["content"] {
  if (typeof content === "string") return text;
  return [{ type: "text", text }, ...content.filter((block) => block.type !== "text")];
}

/**
 * A stored image is sent by its path, and the host reads the file. Any other attachment without its bytes is left out.
 */
function contentPart(block: ContentBlock): ContentPart[] {
  if (block.type === "text") return [{ type: "text", text: block.text }];
  const { data, media_type } = block.source;
  if (!data && !(block.type === "image" && block.filePath)) return [];
  const source = { type: "data", value: data, mimeType: media_type } as const;
  if (block.type === "document") return [{ type: "document", source }];
  return [{ type: "image", source, ...(block.filePath && { metadata: { filePath: block.filePath } }) }];
}
