import type { ContentBlock } from "../../../shared/conversation.ts";
import type { ConversationOutputResolver } from "../../conversations/outputs/ConversationOutputResolver.ts";
import type { BackendChatMessage } from "../contract/BackendChatRequest.ts";

/** Adds the bytes of images that a message only names by their paths. An image that can't be read stays as it is. */
export type ReadStoredImages = (message: BackendChatMessage) => Promise<BackendChatMessage>;

export function storedImagesOf(
  conversationId: string,
  outputs: ConversationOutputResolver,
): ReadStoredImages {
  const withBytes = async (block: ContentBlock): Promise<ContentBlock> => {
    if (block.type !== "image" || block.source.data || !block.filePath) return block;
    const input = { conversationId, originalPath: block.filePath, workspacePath: null };
    const read = await outputs.readImage(input).catch(() => undefined);
    if (!read?.base64 || read.source.status !== "available") return block;
    return { ...block, source: { ...block.source, data: read.base64 }, filePath: read.source.path };
  };
  return async (message) =>
    message.role === "user" && typeof message.content !== "string"
      ? { ...message, content: await Promise.all(message.content.map(withBytes)) }
      : message;
}
