import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import { splitCitations } from "../../../shared/citations.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { getI18n } from "../../shell/i18n/language.ts";

const PLACEHOLDER_TITLE_MAX_CHARS = 30;

export function getDefaultConvTitle(): string {
  return getI18n().chat.defaultConversationTitle;
}

/**
 * The title of the first mail or page that the message cites, or else the beginning of its text. Gives undefined when
 * the message has only attachments.
 */
export function derivePlaceholderTitle(content: ChatMessage["content"]): string | undefined {
  const text = typeof content === "string" ? content : content.find((block) => block.type === "text")?.text;
  const words = splitAttachmentMarkers(text ?? "").text.trim();
  const [cited] = splitCitations(words).citations;
  const title = cited?.title || words;
  if (!title) return undefined;
  const characters = [...title];
  return characters.length > PLACEHOLDER_TITLE_MAX_CHARS
    ? `${characters.slice(0, PLACEHOLDER_TITLE_MAX_CHARS).join("")}...`
    : title;
}
