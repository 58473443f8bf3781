import type { ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { materializeConversationImages } from "../../shell/desktopBridge/conversationFiles.ts";
import { inRequests } from "./inRequests.ts";

/** Images lie in the conversation's files; messages name them, and the host reads them for the model. */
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

  /** An image of a type that the host does not store keeps its bytes. */
  toReferences(images: ChatImageAttachment[]): ChatImageAttachment[] {
    return images.map(({ reuseFilePath: _, ...image }) => (image.filePath ? { ...image, data: "" } : image));
  }
}

export const imageAttachmentPersistence = new ImageAttachmentPersistence();
