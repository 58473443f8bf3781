import type { ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { materializeConversationImages } from "../../shell/desktopBridge/conversationFiles.ts";

/** The host takes no more in one request; the size leaves room below the API's limit for a body. */
const MAX_IMAGES = 64;
const MAX_CHARACTERS = 32 * 2 ** 20;

/** Images lie in the conversation's files; messages name them, and the host reads them for the model. */
class ImageAttachmentPersistence {
  /** Stores the images. Fails when the host can't: the message must not go without them. */
  async materialize(conversationId: string, images: ChatImageAttachment[]): Promise<ChatImageAttachment[]> {
    const stored: ChatImageAttachment[] = [];
    for (const batch of batchesOf(images)) {
      stored.push(...(await materializeConversationImages(conversationId, batch)).images);
    }
    return stored;
  }

  /** An image of a type that the host does not store keeps its bytes. */
  toReferences(images: ChatImageAttachment[]): ChatImageAttachment[] {
    return images.map(({ reuseFilePath: _, ...image }) => (image.filePath ? { ...image, data: "" } : image));
  }
}

function batchesOf(images: ChatImageAttachment[]): ChatImageAttachment[][] {
  const batches: ChatImageAttachment[][] = [];
  let size = 0;
  for (const image of images) {
    const batch = batches.at(-1);
    size += image.data.length;
    if (batch && batch.length < MAX_IMAGES && size <= MAX_CHARACTERS) batch.push(image);
    else {
      batches.push([image]);
      size = image.data.length;
    }
  }
  return batches;
}

export const imageAttachmentPersistence = new ImageAttachmentPersistence();
