import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ImagePart } from "../../../runtime/models/types.ts";
import type { ImageBlock } from "../../../shared/conversation.ts";
import { modelPictureExtension } from "../../../shared/fileTypes.ts";
import type { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { TOOL_PICTURES } from "../../conversations/outputs/outputPaths.ts";
import { log } from "../../log.ts";
import { contentItems, resultText, type ToolResultArtifact, textsOf } from "./BackendToolResultAdapter.ts";
import type { ContentItem } from "./BackendToolSpec.ts";

/**
 * Stores long texts and pictures from tool results as files of the conversation, because the chat and the model only
 * get a part of them.
 */
export class ToolResultArtifactRepository {
  readonly #folders: ConversationFolders;
  readonly #threshold: number;

  constructor(folders: ConversationFolders, threshold = 8_192) {
    this.#folders = folders;
    this.#threshold = threshold;
  }

  /**
   * Stores the text of a long result. Returns undefined for a short one, and also if it can't be stored, since the tool
   * call itself has succeeded.
   */
  async persist(
    conversationId: string,
    toolCallId: string,
    result: unknown,
  ): Promise<ToolResultArtifact | undefined> {
    const items = contentItems(result);
    // Only the texts are stored here. Images are never cut, so the model gets them whole.
    const text = items ? textsOf(items).join("\n") : resultText(result);
    const byteSize = Buffer.byteLength(text);
    if (byteSize <= this.#threshold) return undefined;
    try {
      const folder = join(this.#folders.of(conversationId), "results");
      const filePath = join(folder, `${toolCallId.replace(/[^A-Za-z0-9._-]/g, "_")}.txt`);
      await this.#folders.write(conversationId, async () => {
        await mkdir(folder, { recursive: true });
        await writeFile(filePath, text);
      });
      return { filePath, byteSize };
    } catch {
      return undefined;
    }
  }

  /** The pictures of a result for the chat, which shows them from files. */
  keepPictures(conversationId: string, content: readonly ContentItem[]): ImageBlock[] {
    return content.flatMap((part) => {
      if (part.type !== "image") return [];
      const filePath = part.filePath ?? this.#savePicture(conversationId, part);
      return filePath ? imageBlock(part.mimeType, filePath) : [];
    });
  }

  /** Synchronous, because the chat is told of the file right afterwards. */
  #savePicture(conversationId: string, { data, mimeType }: ImagePart): string | undefined {
    const extension = modelPictureExtension(mimeType);
    if (!extension || this.#folders.deleted.has(conversationId)) return undefined;
    try {
      const folder = join(this.#folders.outputs(conversationId), TOOL_PICTURES);
      const bytes = Buffer.from(data, "base64");
      // The name is a hash of the content, so that the chat shows a picture only once, however often tools return it.
      const name = createHash("sha256").update(bytes).digest("hex").slice(0, 16);
      mkdirSync(folder, { recursive: true });
      const filePath = join(folder, `${name}.${extension}`);
      writeFileSync(filePath, bytes);
      return filePath;
    } catch (error) {
      log("tools", "A tool's picture could not be kept:", error);
      return undefined;
    }
  }
}

function imageBlock(mediaType: string, filePath: string): ImageBlock {
  return { type: "image", source: { type: "base64", media_type: mediaType, data: "" }, filePath };
}
