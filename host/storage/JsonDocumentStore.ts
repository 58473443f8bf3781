import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { keepDamagedFile, readJsonFile } from "./jsonFiles.ts";
import { SerialQueue } from "./SerialQueue.ts";

interface Entry {
  /** The document as JSON text. Each caller gets a copy of his own by parsing it, so nobody can change the original. */
  text: string | undefined;
  /** The text that the file is known to hold; undefined when that isn't certain, as after a failed write. */
  stored: string | undefined;
  loading: Promise<void> | undefined;
  /** The file on disk is damaged, and has not been copied yet. */
  malformed: boolean;
  readonly queue: SerialQueue;
}

/**
 * Keeps JSON documents by file path. They are cached, and each change is written at once, one after another. Not for
 * files that another process may write as well: each process would write back what it has read long ago.
 */
export class JsonDocumentStore {
  readonly #entries = new Map<string, Entry>();

  async read<Document>(filePath: string, fallback: Document): Promise<Document> {
    const entry = this.#entryFor(filePath);
    await entry.queue.idle();
    await this.#ensureLoaded(filePath, entry, fallback);
    return JSON.parse(entry.text as string) as Document;
  }

  write(filePath: string, value: unknown): Promise<void> {
    const entry = this.#entryFor(filePath);
    // Turned into text at once, since the caller may change the value while the write waits.
    const [text, printed] = [JSON.stringify(value), printedForm(value)];
    return entry.queue.run(async () => {
      // Reads the old file first: if it is damaged, it has to be copied before it is overwritten.
      if (entry.text === undefined) await this.#ensureLoaded(filePath, entry, null).catch(() => {});
      await this.#save(filePath, entry, text, printed);
    });
  }

  /** `mutate` changes a copy of the document in place. If it fails, the document stays as it was. */
  update<Document, Result>(
    filePath: string,
    fallback: Document,
    mutate: (document: Document) => Result | Promise<Result>,
  ): Promise<Result> {
    const entry = this.#entryFor(filePath);
    return entry.queue.run(async () => {
      await this.#ensureLoaded(filePath, entry, fallback);
      const document = JSON.parse(entry.text as string) as Document;
      const result = await mutate(document);
      const text = JSON.stringify(document);
      if (text !== entry.stored) await this.#save(filePath, entry, text, printedForm(document));
      return result;
    });
  }

  /** Drops the cached document. Only for a file that nobody is reading or writing at the moment. */
  invalidate(filePath: string): void {
    this.#entries.delete(filePath);
  }

  #entryFor(filePath: string): Entry {
    const known = this.#entries.get(filePath);
    if (known) return known;
    const entry: Entry = {
      text: undefined,
      stored: undefined,
      loading: undefined,
      malformed: false,
      queue: new SerialQueue(),
    };
    this.#entries.set(filePath, entry);
    return entry;
  }

  async #ensureLoaded(filePath: string, entry: Entry, fallback: unknown): Promise<void> {
    if (entry.text !== undefined) return;
    entry.loading ??= this.#load(filePath, entry, fallback).finally(() => {
      entry.loading = undefined;
    });
    await entry.loading;
  }

  async #load(filePath: string, entry: Entry, fallback: unknown): Promise<void> {
    let document = fallback;
    try {
      const found = await readJsonFile(filePath);
      entry.malformed = found !== undefined && !isSameKind(found, fallback);
      if (found !== undefined && !entry.malformed) {
        document = found;
        entry.stored ??= JSON.stringify(found);
      }
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      entry.malformed = true;
    }
    entry.text ??= JSON.stringify(document);
  }

  async #save(filePath: string, entry: Entry, text: string, printed: string): Promise<void> {
    entry.text = text;
    if (entry.malformed) {
      await keepDamagedFile(filePath);
      entry.malformed = false;
    }
    entry.stored = undefined;
    await replaceFile(filePath, printed);
    entry.stored = text;
  }
}

/** The text for the file. It has line breaks, since people may want to read it. */
function printedForm(document: unknown): string {
  return JSON.stringify(document, null, 2);
}

/** A list in the place of a record, or the other way round, counts as damaged. */
function isSameKind(document: unknown, fallback: unknown): boolean {
  return (
    fallback === null ||
    (typeof document === typeof fallback &&
      document !== null &&
      Array.isArray(document) === Array.isArray(fallback))
  );
}
