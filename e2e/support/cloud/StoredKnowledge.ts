/*
 * Keeps knowledge bases in memory and does to their documents what a service would do: extracts
 * the text, cuts it into chunks, adds up their size and searches them. An uploaded file is
 * "processing" until `read` has filled its chunks in the background, while given texts are ready
 * at once. Size and search look only at chunks, so a file counts for nothing in either before its
 * first reading is done.
 */
import { randomUUID } from "node:crypto";
import { extractText } from "../../../host/knowledge/extraction/extractText.ts";

const LONGEST_CHUNK = 500;
const BYTES_PER_MB = 1024 * 1024;

export interface StoredDocument {
  id: string;
  title: string;
  type: string;
  /** What was uploaded. */
  bytes: Uint8Array;
  status: "processing" | "ready" | "failed";
  chunks: string[];
  sourceUrl?: string;
  createdAt: string;
}

export interface StoredBase {
  id: string;
  name: string;
  description: string;
  status: "active" | "disabled";
  /** The newest first. */
  documents: StoredDocument[];
}

/** The knowledge bases of one account, with the texts of their documents. Tests read and change them directly. */
export class StoredKnowledge {
  status = "已开通";
  expireTime = "";
  /** 0: no limit. */
  limitMB = 500;
  readonly bases: StoredBase[] = [];
  /**
   * What `read` waits for; undefined while nothing is held.
   */
  #reading: Promise<void> | undefined;

  /** Documents that come in stay "processing" until the returned function is called. */
  holdReading(): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#reading = promise;
    // Readings that already wait hold the promise itself, so clearing the field only lets later
    // ones through, and `resolve` is still needed for the earlier ones.
    return () => {
      this.#reading = undefined;
      resolve();
    };
  }

  addBase(name: string, description = ""): StoredBase {
    const base: StoredBase = { id: randomUUID(), name, description, status: "active", documents: [] };
    this.bases.push(base);
    return base;
  }

  base(id: unknown): StoredBase | undefined {
    return this.bases.find((known) => known.id === id);
  }

  /**
   * Returns before the file is read. The promise can be dropped because `read` turns a failed
   * extraction into the status "failed" and doesn't reject. The type is what follows the last dot:
   * "offer.v2.pdf" gives "pdf", and a name without a dot is its own type.
   */
  addFile(base: StoredBase, name: string, bytes: Uint8Array): StoredDocument {
    const document = newDocument(name, name.split(".").at(-1) ?? "", bytes);
    base.documents.unshift(document);
    void this.read(document);
    return document;
  }

  /** Each text becomes a section of its own. */
  addTexts(base: StoredBase, title: string, texts: readonly string[], sourceUrl?: string): StoredDocument {
    const document = newDocument(title, "text", Buffer.from(texts.join("\n")));
    document.status = "ready";
    // Texts are split one by one, so two short ones never share a chunk, as they would if the
    // joined text were split.
    document.chunks = texts.flatMap(splitText);
    if (sourceUrl) document.sourceUrl = sourceUrl;
    base.documents.unshift(document);
    return document;
  }

  async read(document: StoredDocument): Promise<void> {
    document.status = "processing";
    // Even without a hold this gives way once, so the caller of `addFile` gets the document while
    // it is still "processing".
    await this.#reading;
    try {
      document.chunks = splitText(
        await extractText(`document.${document.type}`, Buffer.from(document.bytes)),
      );
      document.status = "ready";
    } catch {
      document.status = "failed";
    }
  }

  get usedMB(): number {
    // Counts the extracted text and not the uploaded bytes.
    return sum(this.bases.flatMap(({ documents }) => documents.map(textSize))) / BYTES_PER_MB;
  }

  /** The chunks that share most pairs of characters with the query, the best first. */
  search(bases: readonly StoredBase[], query: string, limit: number) {
    const wanted = pairsOf(query);
    return bases
      .flatMap(({ documents }) => documents)
      .flatMap((document) => document.chunks.map((content) => ({ document, content })))
      .map((hit) => {
        const pairs = pairsOf(hit.content);
        // The share of the query's different pairs that the chunk has. "blue car" has the six
        // pairs bl, lu, ue, ec, ca and ar; "A blue van" has three of them, scores 0.5 and is just
        // kept. A query of fewer than two characters has no pairs: 0 / 0 is NaN, which the filter
        // drops, so nothing is found. Equal scores keep the order of the documents.
        return { ...hit, score: [...wanted].filter((pair) => pairs.has(pair)).length / wanted.size };
      })
      .filter(({ score }) => score >= 0.5)
      .sort((a, b) => b.score - a.score)
      .slice(0, limit);
  }
}

/**
 * In bytes of UTF-8, where a Chinese character usually takes three.
 */
export function textSize({ chunks }: StoredDocument): number {
  return sum(chunks.map((chunk) => Buffer.byteLength(chunk)));
}

export function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function newDocument(title: string, type: string, bytes: Uint8Array): StoredDocument {
  const createdAt = new Date().toISOString();
  return { id: randomUUID(), title, type, bytes, status: "processing", chunks: [], createdAt };
}

function splitText(text: string): string[] {
  const chunks: string[] = [];
  for (const line of text.split("\n").filter((line) => line.trim())) {
    const last = chunks.at(-1);
    // The line break takes the one character that `<` leaves free: 300 and 199 characters join to
    // exactly 500, while 300 and 200 stay apart. A single longer line is not cut, so a chunk can
    // exceed the limit.
    if (last !== undefined && last.length + line.length < LONGEST_CHUNK)
      chunks[chunks.length - 1] = `${last}\n${line}`;
    else chunks.push(line);
  }
  return chunks;
}

function pairsOf(text: string): Set<string> {
  // Spaces and punctuation go first, so pairs also reach across words. Spreading keeps a character
  // outside the basic plane in one piece.
  const characters = [...text.toLowerCase().replace(/[\s\p{P}]+/gu, "")];
  // `slice(1)` shifts the index by one, so `characters[index]` is the character before: "abc"
  // gives "ab" and "bc".
  return new Set(characters.slice(1).map((character, index) => characters[index] + character));
}
