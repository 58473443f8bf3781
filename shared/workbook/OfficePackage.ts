import {
  type FileEntry,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter,
} from "@zip.js/zip.js/lib/zip-core-native.js";
import { childrenOf, parseXml } from "./xml.ts";

/**
 * The limit for all parts together, once they are unpacked. A file of one megabyte can hold a gigabyte, which the page
 * would keep in memory.
 */
const MOST_UNPACKED_BYTES = 400 * 2 ** 20;

export class UnreadableWorkbook extends Error {
  readonly reason: "damaged" | "tooLarge";

  constructor(reason: "damaged" | "tooLarge", cause?: unknown) {
    super(`The workbook cannot be read: ${reason}`, { cause });
    this.reason = reason;
  }
}

export interface Relationship {
  id: string;
  /** The last word of the type's address, such as "worksheet". */
  type: string;
  /** The name of the part to which it leads, or an outside address as it stands. */
  target: string;
  isOutside: boolean;
}

/** The new text of each changed part; `undefined` removes the part. */
export type PartChanges = Map<string, string | undefined>;

export const isZip = (bytes: Uint8Array) => bytes[0] === 0x50 && bytes[1] === 0x4b;

/** An office document, which is an archive of parts. A part is unpacked only when it is asked for. */
export class OfficePackage {
  /** The parts in the archive's order, by their names in lower case: the names of parts ignore case. */
  readonly #entries: Map<string, FileEntry>;

  private constructor(entries: FileEntry[]) {
    this.#entries = new Map(entries.map((entry) => [entry.filename.toLowerCase(), entry]));
  }

  static async open(bytes: Uint8Array): Promise<OfficePackage> {
    const reader = new ZipReader(new Uint8ArrayReader(bytes), { useWebWorkers: false, checkSignature: true });
    const entries = await reader.getEntries().catch((cause) => {
      throw new UnreadableWorkbook("damaged", cause);
    });
    const files = entries.filter((entry) => !entry.directory);
    const size = files.reduce((sum, entry) => sum + entry.uncompressedSize, 0);
    if (size > MOST_UNPACKED_BYTES) throw new UnreadableWorkbook("tooLarge");
    return new OfficePackage(files);
  }

  /** The names of all parts, in the archive's order. */
  get names(): string[] {
    return [...this.#entries.values()].map(({ filename }) => filename);
  }

  has(part: string): boolean {
    return this.#entries.has(part.toLowerCase());
  }

  /**
   * Unpacks a part. Fails if the part is larger than the archive says, so that nothing gets past `MOST_UNPACKED_BYTES`.
   */
  async bytes(part: string): Promise<Uint8Array> {
    const entry = this.#entries.get(part.toLowerCase());
    if (!entry) throw new UnreadableWorkbook("damaged", `No part ${part}`);
    return entry.getData(new Uint8ArrayWriter()).catch((cause) => {
      throw new UnreadableWorkbook("damaged", cause);
    });
  }

  async text(part: string): Promise<string> {
    return new TextDecoder().decode(await this.bytes(part));
  }

  async relationships(part: string): Promise<Relationship[]> {
    const name = relationshipsPart(part);
    if (!this.has(name)) return [];
    return childrenOf(parseXml(await this.text(name)), "Relationship").map(({ attributes }) => {
      const { Id: id = "", Type: type = "", Target: target = "", TargetMode } = attributes;
      const isOutside = TargetMode === "External";
      return {
        id,
        type: type.slice(type.lastIndexOf("/") + 1),
        target: isOutside ? target : resolve(part, target),
        isOutside,
      };
    });
  }

  /** The package with these parts changed. All others are copied as they are, still packed. */
  async with(changes: PartChanges): Promise<Uint8Array> {
    const texts = new Map([...changes].map(([name, text]) => [name.toLowerCase(), text]));
    const zip = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false, extendedTimestamp: false });
    for (const [key, entry] of this.#entries) {
      const text = texts.get(key);
      // Encoded here: the zip library would make a `Blob` of the text, and the browser moves a large `Blob` through
      // another process.
      if (text !== undefined)
        await zip.add(entry.filename, new Uint8ArrayReader(new TextEncoder().encode(text)));
      else if (!texts.has(key)) {
        const packed = await entry.getData(new Uint8ArrayWriter(), { passThrough: true });
        await zip.add(entry.filename, new Uint8ArrayReader(packed), { passThrough: true, entry });
      }
    }
    return zip.close();
  }
}

export function relationshipsPart(part: string): string {
  const folder = part.lastIndexOf("/") + 1;
  return `${part.slice(0, folder)}_rels/${part.slice(folder)}.rels`;
}

/**
 * The part to which a relationship leads. Its target is relative to the folder of `part`, or to the root if it begins
 * with "/".
 */
function resolve(part: string, target: string): string {
  const { pathname } = new URL(target, `part:///${part}`);
  return decodeURIComponent(pathname.slice(1));
}
