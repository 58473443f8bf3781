import type { ChatConversation, ChatMessage } from "../../../shared/conversation.ts";
import { generateId } from "../../../shared/generateId.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { getDefaultConvTitle } from "../titles/placeholderTitle.ts";
import { SHARE_SCHEMA_VERSION, type ShareBundle } from "./ShareBundle.ts";

export interface ConversationImport {
  conversation: ChatConversation;
  attachments: ShareBundle["attachments"];
}

/** A new conversation from a share bundle or a plain export; nothing for any other text. */
export function readImport(text: string): ConversationImport | undefined {
  try {
    const value = JSON.parse(text);
    if (value.schema?.tavoShareVersion === SHARE_SCHEMA_VERSION) return buildImportedFromShareBundle(value);
    return value.id ? { conversation: asNewConversation(value), attachments: {} } : undefined;
  } catch {
    return undefined;
  }
}

function buildImportedFromShareBundle({
  schema,
  conversation,
  messages,
  attachments,
}: ShareBundle): ConversationImport {
  const { title, createdAt, updatedAt } = conversation;
  const importedFrom = { schemaVersion: schema.tavoShareVersion, importedAt: Date.now() };
  return {
    conversation: asNewConversation({ title, createdAt, updatedAt, messages, importedFrom }),
    attachments: isRecord(attachments) ? attachments : {},
  };
}

function asNewConversation({
  completedAt: _,
  ...record
}: Partial<ChatConversation> & { messages: ChatMessage[] }): ChatConversation {
  const time = (given: unknown) => (typeof given === "number" ? given : Date.now());
  return {
    ...record,
    id: generateId(),
    title: typeof record.title === "string" ? record.title : getDefaultConvTitle(),
    createdAt: time(record.createdAt),
    updatedAt: time(record.updatedAt),
    workspacePath: typeof record.workspacePath === "string" ? record.workspacePath : null,
    status: "idle",
    messages: record.messages.map(atRest),
  };
}

function atRest(message: ChatMessage): ChatMessage {
  const { id, content } = message;
  const hasContent = typeof content === "string" || content.every(isRecord);
  if (!id || typeof id !== "string" || !hasContent) throw new TypeError("This is no message");
  const toolCalls =
    message.role === "assistant" && message.toolCalls?.map((call) => ({ ...call, isExecuting: false }));
  return { ...message, isStreaming: false, ...(toolCalls && { toolCalls }) };
}
