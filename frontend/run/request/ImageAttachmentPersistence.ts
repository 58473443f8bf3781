import type { ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { materializeConversationImages } from "../../shell/desktopBridge/conversationFiles.ts";
import { inRequests } from "./inRequests.ts";

/**
 * Images are stored among the conversation's files. Messages hold only their paths, and the host reads them for the
 * model.
 */
class ImageAttachmentPersistence {
  /** Stores the images. Fails when the host can't: the message must not go without them. */
  materialize(
    conversationId: string,
    images: ChatImageAttachment[],
    signal: AbortSignal,
  ): Promise<ChatImageAttachment[]> {
    return inRequests(
      images,
      signal,
      async (batch) => (await materializeConversationImages(conversationId, batch)).images,
    );
  }

  /**
   * Leaves out the bytes of images that are stored. An image of a type that the host does not store keeps its bytes.
   */
  toReferences(images: ChatImageAttachment[]): ChatImageAttachment[] {
    return images.map(({ reuseFilePath: _, ...image }) => (image.filePath ? { ...image, data: "" } : image));
  }
}

export const imageAttachmentPersistence = new ImageAttachmentPersistence();
