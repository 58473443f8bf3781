import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { contentItems, resultText, type ToolResultArtifact, textsOf } from "./BackendToolResultAdapter.ts";

/** Keeps results that are too long for a model whole, among their conversation's files. */
export class ToolResultArtifactRepository {
  readonly #folders: ConversationFolders;
  readonly #threshold: number;

  constructor(folders: ConversationFolders, threshold = 8_192) {
    this.#folders = folders;
    this.#threshold = threshold;
  }

  /** Nothing for a short result, and when there is no way to save it: the call has succeeded all the same. */
  async persist(
    conversationId: string,
    toolCallId: string,
    result: unknown,
  ): Promise<ToolResultArtifact | undefined> {
    const items = contentItems(result);
    // Images reach the model whole: only texts are ever cut.
    const text = items ? textsOf(items).join("\n") : resultText(result);
    const byteSize = Buffer.byteLength(text);
    if (byteSize <= this.#threshold) return undefined;
    try {
      const folder = join(this.#folders.of(conversationId), "results");
      const filePath = join(folder, `${toolCallId.replace(/[^A-Za-z0-9._-]/g, "_")}.txt`);
      await mkdir(folder, { recursive: true });
      await writeFile(filePath, text);
      return { filePath, byteSize };
    } catch {
      return undefined;
    }
  }
}
