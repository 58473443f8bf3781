import type { ChatMessage, ImageBlock } from "../../../shared/conversation.ts";
import type { ChatImageAttachment } from "../../../shared/conversationFiles.ts";

/** The content of a user message: the images first, then the text. */
export function makeUserContent(text: string, images: ChatImageAttachment[] = []): ChatMessage["content"] {
  if (images.length === 0) return text;
  const blocks = images.map(
    ({ mediaType, data, filePath }): ImageBlock => ({
      type: "image",
      source: { type: "base64", media_type: mediaType, data },
      ...(filePath && { filePath }),
    }),
  );
  return [...blocks, { type: "text", text }];
}
