import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { keepDamagedFile, readTextSync } from "./jsonFiles.ts";
import { SerialQueue } from "./SerialQueue.ts";

type Content = Record<string, unknown>;

/**
 * A file with a JSON object that only the user may open, since it can hold secrets. It is read anew each time, because
 * another process of the program may have changed it. Within one process, a file needs a single instance of this class,
 * so that changes wait for each other.
 */
export class PrivateJsonFile {
  readonly #path: string;
  readonly #queue = new SerialQueue();

  constructor(path: string) {
    this.#path = path;
  }

  /** An empty object when there is no file, or a damaged one. Fails when the file can't be read. */
  async read(): Promise<Content> {
    return this.#load() ?? {};
  }

  /** `change` returns the new content, or undefined to leave the file as it is. */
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

  /** Undefined when the file is damaged. */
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
