import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";

/** Where the user's own files lie, of which a conversation holds copies. */
export class AttachmentOrigins {
  readonly #folders: ConversationFolders;

  constructor(folders: ConversationFolders) {
    this.#folders = folders;
  }

  async remember(conversationId: string, origins: readonly (readonly [copy: string, origin: string])[]) {
    if (origins.length === 0) return;
    const added = Object.fromEntries(origins.map(([copy, origin]) => [basename(copy), origin]));
    const known = await this.#read(conversationId);
    await replaceFile(this.#file(conversationId), JSON.stringify({ ...known, ...added }));
  }

  /** Nothing for a copy whose original has gone, or that never had one. */
  async find(conversationId: string, copyName: string): Promise<string | null> {
    const origin = (await this.#read(conversationId))[copyName];
    if (typeof origin !== "string") return null;
    return checkReachable(origin)
      .then(() => stat(origin))
      .then(
        (found) => (found.isFile() ? origin : null),
        () => null,
      );
  }

  async #read(conversationId: string): Promise<Record<string, unknown>> {
    return recordOf(await readJsonFile(this.#file(conversationId)).catch(() => undefined));
  }

  #file(conversationId: string): string {
    return join(this.#folders.outputs(conversationId), "attachment-origins.json");
  }
}
