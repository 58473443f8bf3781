import { replaceFile, replaceFileSync } from "../../runtime/files/atomicFile.ts";
import { SerialQueue } from "./SerialQueue.ts";

export interface JsonWriterOptions {
  /** Spaces for each level; 0 gives one line. */
  indentation?: number;
  trailingNewline?: boolean;
  /** Permission bits of the new file. */
  mode?: number;
}

function jsonText(value: unknown, { indentation = 2, trailingNewline = false }: JsonWriterOptions): string {
  return JSON.stringify(value, null, indentation) + (trailingNewline ? "\n" : "");
}

/** Writes one JSON file, one write after another in the order of the calls. */
export class AtomicJsonFileWriter {
  readonly #targetPath: string;
  readonly #options: JsonWriterOptions;
  readonly #queue = new SerialQueue();

  constructor(targetPath: string, options: JsonWriterOptions = {}) {
    this.#targetPath = targetPath;
    this.#options = options;
  }

  write(value: unknown): Promise<void> {
    // The text is made now: the caller may change the value while the write waits.
    const text = jsonText(value, this.#options);
    return this.#queue.run(() => replaceFile(this.#targetPath, text, this.#options.mode));
  }
}

/** For small files alone, since it blocks the host's main thread while it writes. */
export class SynchronousAtomicJsonFileWriter {
  readonly #targetPath: string;
  readonly #options: JsonWriterOptions;

  constructor(targetPath: string, options: JsonWriterOptions = {}) {
    this.#targetPath = targetPath;
    this.#options = options;
  }

  write(value: unknown): void {
    replaceFileSync(this.#targetPath, jsonText(value, this.#options), this.#options.mode);
  }
}
