import { randomUUID } from "node:crypto";
import { mkdir, readFile, rm } from "node:fs/promises";
import { join, relative } from "node:path";
import type { ImageContent, ContentBlock as PromptBlock } from "@agentclientprotocol/sdk";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import type { ContentBlock, ImageBlock } from "../../../shared/conversation.ts";
import { modelPictureExtension } from "../../../shared/fileTypes.ts";
import { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { isInside } from "../../storage/isInside.ts";
import { AcpContentError } from "./AcpContentError.ts";

export interface AcpUserMessage {
  role: "user";
  content: ContentBlock[];
}

export type AcpMessage = AcpUserMessage | { role: "assistant"; content: string };

interface AdmittedPrompt {
  text: string;
  /** The message for the model, with the bytes of its images. */
  runtimeMessage: AcpUserMessage;
  /** The message for the history, which only names the files of its images. */
  persistedMessage: AcpUserMessage;
}

const LOST_IMAGE = "[图片附件已不可用，无法恢复图片内容。]";

/** Checks the prompts that clients send, and stores their images with the session. */
export class AcpContentAdmission {
  readonly #records: string;
  readonly #folders: ConversationFolders;

  constructor(userDataPath: string) {
    this.#records = join(userDataPath, "acp-sessions");
    this.#folders = new ConversationFolders(userDataPath);
  }

  recordPath(sessionId: string): string {
    return join(this.#records, `${safeId(sessionId)}.json`);
  }

  async admit(sessionId: string, prompt: PromptBlock[], imageInputEnabled: boolean): Promise<AdmittedPrompt> {
    const content: ContentBlock[] = [];
    for (const block of prompt) {
      if (block.type === "text") {
        if (block.text) content.push({ type: "text", text: block.text });
      } else if (block.type === "resource_link") {
        const text = `[resource_link name=${JSON.stringify(block.name)} uri=${JSON.stringify(block.uri)}]`;
        content.push({ type: "text", text });
      } else if (block.type === "image") {
        if (!imageInputEnabled)
          throw new AcpContentError("the configured model does not declare image input");
        content.push(await this.#storeImage(sessionId, block));
      } else throw new AcpContentError(`unsupported ACP prompt content: ${block.type}`);
    }
    if (content.length === 0)
      throw new AcpContentError("prompt must contain text, an image, or a resource link");
    const texts = content.flatMap((block) => (block.type === "text" ? block.text : []));
    const withoutBytes = content.map((block) => (block.type === "image" ? withData(block, "") : block));
    return {
      text: texts.join("\n").trim() || "请分析用户上传的图片。",
      runtimeMessage: { role: "user", content },
      persistedMessage: { role: "user", content: withoutBytes },
    };
  }

  /** Reads the images of earlier messages again, because the stored history only names their files. */
  hydrateHistory(history: readonly AcpMessage[]): Promise<AcpMessage[]> {
    return Promise.all(
      history.map(async (message) =>
        message.role === "user" && Array.isArray(message.content)
          ? { ...message, content: await Promise.all(message.content.map((block) => this.#hydrate(block))) }
          : message,
      ),
    );
  }

  async disposeSession(sessionId: string): Promise<void> {
    await rm(this.recordPath(sessionId), { force: true });
    await rm(this.#folders.of(safeId(sessionId)), { recursive: true, force: true, maxRetries: 3 });
  }

  async #storeImage(sessionId: string, { mimeType, data }: ImageContent): Promise<ImageBlock> {
    const extension = modelPictureExtension(mimeType);
    if (!extension) {
      throw new AcpContentError("image mimeType must be image/png, image/jpeg, image/webp, or image/gif");
    }
    const bytes = Buffer.from(data, "base64");
    if (!data || bytes.toString("base64") !== data)
      throw new AcpContentError("image data must be canonical base64");
    const folder = this.#folders.attachments(safeId(sessionId));
    const filePath = join(folder, `acp-${randomUUID()}.${extension}`);
    await mkdir(folder, { recursive: true });
    await replaceFile(filePath, bytes);
    return { type: "image", filePath, source: { type: "base64", media_type: mimeType, data } };
  }

  async #hydrate(block: ContentBlock): Promise<ContentBlock> {
    if (block.type !== "image" || typeof block.filePath !== "string" || block.source?.data) return block;
    const isRestorable = block.source?.media_type && this.#isAttachment(block.filePath);
    const data = isRestorable && (await readFile(block.filePath, "base64").catch(() => ""));
    return data ? withData(block, data) : { type: "text", text: LOST_IMAGE };
  }

  /**
   * Whether a file is an attachment of a conversation. No other file is read: somebody could change the stored history
   * so that it names any file of the computer, and that would be sent to the model.
   */
  #isAttachment(path: string): boolean {
    const { root } = this.#folders;
    return isInside(root, path) && /[\\/]outputs[\\/]attachments[\\/]/i.test(relative(root, path));
  }
}

function withData(image: ImageBlock, data: string): ImageBlock {
  return { ...image, source: { ...image.source, data } };
}

function safeId(sessionId: string): string {
  if (!sessionId) throw new AcpContentError("invalid ACP session id");
  return sessionId.replaceAll(/[^\w-]/g, "_").slice(0, 128);
}
