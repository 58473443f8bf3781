import type { ChatMessage, ContentBlock } from "../../../shared/conversation.ts";
import type { ChatImageAttachment, HydratedImage } from "../../../shared/conversationFiles.ts";
import { chunksOf } from "../../conversations/outputs/chunksOf.ts";
import {
  hydrateConversationImages,
  materializeConversationImages,
} from "../../shell/desktopBridge/conversationFiles.ts";

/** The host reads no more in one request. */
const MAX_PATHS = 128;

/** Images lie in the conversation's files; stored messages name them, and only models get their bytes. */
class ImageAttachmentPersistence {
  /** Stores the images. When the host can't, the turn goes on with them as they are. */
  async materialize(conversationId: string, images: ChatImageAttachment[]): Promise<ChatImageAttachment[]> {
    if (images.length === 0) return [];
    try {
      return (await materializeConversationImages(conversationId, images)).images;
    } catch {
      return images.map(({ reuseFilePath: _, ...image }) => image);
    }
  }

  toReferences(images: ChatImageAttachment[]): ChatImageAttachment[] {
    return images.map(({ reuseFilePath: _, ...image }) => ({ ...image, data: "" }));
  }

  /** The messages with the bytes of their images, as far as they can be read. Unchanged messages stay the same objects. */
  async hydrateMessages(
    conversationId: string,
    messages: ChatMessage[],
    knownImages: ChatImageAttachment[] = [],
  ): Promise<ChatMessage[]> {
    const known = new Map<string, Pick<HydratedImage, "data" | "filePath">>();
    for (const { filePath, data } of knownImages)
      if (filePath && data) known.set(filePath, { filePath, data });

    const needed = messages.flatMap(({ content }) =>
      typeof content === "string" ? [] : content.flatMap(missingPath),
    );
    const missing = [...new Set(needed)].filter((path) => !known.has(path));
    for (const image of await readImages(conversationId, missing)) {
      if (image.data) known.set(image.originalPath, image);
    }

    const withBytes = (block: ContentBlock): ContentBlock => {
      const [path] = missingPath(block);
      const image = path === undefined ? undefined : known.get(path);
      if (block.type !== "image" || !image?.data) return block;
      return { ...block, source: { ...block.source, data: image.data }, filePath: image.filePath ?? path };
    };
    return messages.map((message) => {
      if (typeof message.content === "string") return message;
      const content = message.content.map(withBytes);
      return content.some((block, place) => block !== message.content[place])
        ? { ...message, content }
        : message;
    });
  }
}

async function readImages(conversationId: string, paths: string[]): Promise<HydratedImage[]> {
  const answers = await Promise.allSettled(
    chunksOf(paths, MAX_PATHS).map((batch) => hydrateConversationImages(conversationId, batch)),
  );
  return answers.flatMap((answer) => (answer.status === "fulfilled" ? answer.value.images : []));
}

function missingPath(block: ContentBlock): string[] {
  return block.type === "image" && !block.source.data && block.filePath ? [block.filePath] : [];
}

export const imageAttachmentPersistence = new ImageAttachmentPersistence();
