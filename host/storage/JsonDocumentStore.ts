import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { keepDamagedFile, readJsonFile } from "./jsonFiles.ts";
import { SerialQueue } from "./SerialQueue.ts";

interface Entry {
  /** The document as JSON text: a copy for a caller is then one parse, and nobody holds the original. */
  text: string | undefined;
  /** The text that the file has, as far as it is known. After a failed write it is older than `text`. */
  stored: string | undefined;
  loading: Promise<void> | undefined;
  /** The file on disk is damaged and not yet kept under another name. */
  malformed: boolean;
  readonly queue: SerialQueue;
}

/**
 * JSON documents by file path: cached, with every change written at once and one after another, and nothing else. Not for
 * a file that a second process may write too: each would put back what it has read long ago.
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
    // Made now: the caller may change the value while the write waits.
    const [text, printed] = [JSON.stringify(value), printedForm(value)];
    return entry.queue.run(async () => {
      // Only a look at the old file tells whether it must be kept aside.
      if (entry.text === undefined) await this.#ensureLoaded(filePath, entry, null).catch(() => {});
      await this.#save(filePath, entry, text, printed);
    });
  }

  /** `mutate` changes a copy in place; when it fails, nothing has happened. */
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

  /** Forgets what is cached; for paths on which nothing is under way. */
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

/** For the file, which people may want to read. */
function printedForm(document: unknown): string {
  return JSON.stringify(document, null, 2);
}

/** A list where a record belongs, or the other way round, is as useless as no JSON at all. */
function isSameKind(document: unknown, fallback: unknown): boolean {
  return (
    fallback === null ||
    (typeof document === typeof fallback &&
      document !== null &&
      Array.isArray(document) === Array.isArray(fallback))
  );
}
