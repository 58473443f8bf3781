import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { getI18n } from "../../shell/i18n/language.ts";

const PLACEHOLDER_TITLE_MAX_CHARS = 30;

export function getDefaultConvTitle(): string {
  return getI18n().chat.defaultConversationTitle;
}

/** The beginning of the message's text; nothing when it holds attachments alone. */
export function derivePlaceholderTitle(content: ChatMessage["content"]): string | undefined {
  const text = typeof content === "string" ? content : content.find((block) => block.type === "text")?.text;
  const title = splitAttachmentMarkers(text ?? "").text.trim();
  if (!title) return undefined;
  const characters = [...title];
  return characters.length > PLACEHOLDER_TITLE_MAX_CHARS
    ? `${characters.slice(0, PLACEHOLDER_TITLE_MAX_CHARS).join("")}...`
    : title;
}
