import { appendFile, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { isMissing } from "../../runtime/files/atomicFile.ts";
import { unlessSpecialFile } from "../../runtime/files/regularFiles.ts";
import { KeyedQueues } from "../storage/KeyedQueues.ts";

/** Appends to files, to each in the order of the calls; missing folders are created. */
export class TextFileAppender {
  readonly #folders = new Set<string>();
  readonly #queues = new KeyedQueues();

  append(path: string, text: string): Promise<void> {
    return this.#queues.run(path, async () => {
      const folder = dirname(path);
      if (!this.#folders.has(folder)) await this.#createFolder(folder);
      try {
        await appendFile(await unlessSpecialFile(path), text);
      } catch (error) {
        if (!isMissing(error)) throw error;
        // Someone has removed the folder in the meantime.
        await this.#createFolder(folder);
        await appendFile(path, text);
      }
    });
  }

  async #createFolder(folder: string): Promise<void> {
    await mkdir(folder, { recursive: true });
    this.#folders.add(folder);
  }
}
