import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { keepDamagedFile, readTextSync } from "./jsonFiles.ts";
import { SerialQueue } from "./SerialQueue.ts";

type Content = Record<string, unknown>;

/**
 * A JSON object that only the user may open, since it can hold secrets. Read anew each time: another process of the
 * program may have changed it. Within this one, a file has one instance, so that no change meets another.
 */
export class PrivateJsonFile {
  readonly #path: string;
  readonly #queue = new SerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** Empty without a file, or with a damaged one; fails when the file cannot be read. */
  async read(): Promise<Content> {
    return this.#load() ?? {};
  }

  /** `change` answers the new content, or nothing to leave the file alone. */
  change(change: (content: Content) => Content | undefined): Promise<void> {
    return this.#queue.run(async () => {
      const content = this.#load();
      const changed = change(content ?? {});
      if (!changed) return;
      if (!content) await keepDamagedFile(this.#path);
      await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 });
      await replaceFile(this.#path, JSON.stringify(changed, null, 2), 0o600);
    });
  }

  /** Nothing for a damaged file. */
  #load(): Content | undefined {
    try {
      const content = JSON.parse(readTextSync(this.#path) ?? "{}");
      return isRecord(content) ? content : undefined;
    } catch (error) {
      if (error instanceof SyntaxError) return undefined;
      throw error;
    }
  }
}
