import type { Attachment } from "mailparser";
import { detectMimeType } from "nodemailer/lib/mime-funcs";
import { decode, UNDECLARED } from "./charsets.ts";

/** How a `winmail.dat` begins. Outlook packs all attachments of a mail into this file, which no other program opens. */
const SIGNATURE = 0x223e9f78;
const HEAD_BYTES = 6;
const LEVEL_BYTES = 1;
const CHECKSUM_BYTES = 2;

const NEXT_FILE = 0x00069002;
const SHORT_NAME = 0x00018010;
const CONTENT = 0x0006800f;
const PROPERTIES = 0x00069005;

const LONG_NAME = 0x3707;
/** If a property's id is at least this, its name follows. */
const FIRST_NAMED = 0x8000;
const SEVERAL = 0x1000;
const UNICODE = 0x1f;
/** How many bytes a value of each type has. Values of all other types begin with their length. */
const VALUE_BYTES = new Map([
  [0x02, 4],
  [0x03, 4],
  [0x04, 4],
  [0x05, 8],
  [0x06, 8],
  [0x07, 8],
  [0x0a, 4],
  [0x0b, 4],
  [0x14, 8],
  [0x40, 8],
  [0x48, 16],
]);

/** Enough for a thousand files. A malicious sender could pack millions of empty ones, which would block the host. */
const MOST_READS = 100_000;

interface PackedFile {
  name?: string;
  /** The file's bytes; undefined for a forwarded mail, which is packed in another form. */
  content?: Buffer;
}

/**
 * The files in a `winmail.dat`. Any other attachment, or a damaged one, is returned as it is. If it contains more than
 * files, such as a forwarded mail, it is returned along with its files.
 */
export function unpacked(attachment: Attachment): Attachment[] {
  const { content } = attachment;
  if (content.length < HEAD_BYTES || content.readUInt32LE() !== SIGNATURE) return [attachment];
  try {
    const packed = filesIn(content);
    const files = packed.flatMap(({ name: filename = "", content }) =>
      content
        ? {
            ...attachment,
            filename,
            contentType: detectMimeType(filename),
            content,
            size: content.length,
          }
        : [],
    );
    return files.length > 0 && files.length === packed.length ? files : [...files, attachment];
  } catch {
    return [attachment];
  }
}

function filesIn(content: Buffer): PackedFile[] {
  const files: PackedFile[] = [];
  const rest = new Bytes(content.subarray(HEAD_BYTES));
  while (!rest.isEmpty) {
    rest.take(LEVEL_BYTES);
    const id = rest.number();
    const value = rest.take(rest.number());
    rest.take(CHECKSUM_BYTES);
    if (id === NEXT_FILE) files.push({});
    const file = files.at(-1);
    if (!file) continue;
    if (id === SHORT_NAME) file.name ??= ansiText(value);
    if (id === CONTENT) file.content = value;
    if (id === PROPERTIES) file.name = longNameIn(rest.within(value)) ?? file.name;
  }
  return files;
}

function longNameIn(rest: Bytes): string | undefined {
  for (let count = rest.number(); count > 0; count--) {
    const [type, id] = [rest.short(), rest.short()];
    if (id >= FIRST_NAMED) {
      rest.take(16);
      const hasWords = rest.number() === 1;
      if (hasWords) rest.padded(rest.number());
      else rest.number();
    }
    const kind = type & ~SEVERAL;
    const bytes = VALUE_BYTES.get(kind);
    for (let values = bytes && kind === type ? 1 : rest.number(); values > 0; values--) {
      const value = bytes ? rest.take(bytes) : rest.padded(rest.number());
      if (id === LONG_NAME) return kind === UNICODE ? withoutEnd(value.toString("utf16le")) : ansiText(value);
    }
  }
  return undefined;
}

function ansiText(bytes: Buffer): string {
  return withoutEnd(decode(bytes, UNDECLARED));
}

function withoutEnd(text: string): string {
  return text.replace(/\0.*$/s, "");
}

/** Reads a buffer from front to back. Throws if more is asked for than there is left. */
class Bytes {
  #rest: Buffer;
  readonly #reads: { left: number };

  constructor(bytes: Buffer, reads = { left: MOST_READS }) {
    this.#rest = bytes;
    this.#reads = reads;
  }

  /** Returns a reader for a part of this buffer. The reads of both count towards the limit `MOST_READS`. */
  within(bytes: Buffer): Bytes {
    return new Bytes(bytes, this.#reads);
  }

  get isEmpty(): boolean {
    return this.#rest.length === 0;
  }

  take(length: number): Buffer {
    if (length > this.#rest.length || this.#reads.left-- === 0) throw new RangeError("This is no sound file");
    const taken = this.#rest.subarray(0, length);
    this.#rest = this.#rest.subarray(length);
    return taken;
  }

  /** Reads a value and the zeros after it, which fill it up to a multiple of four bytes. */
  padded(length: number): Buffer {
    const value = this.take(length);
    this.take(-length & 3);
    return value;
  }

  short(): number {
    return this.take(2).readUInt16LE();
  }

  number(): number {
    return this.take(4).readUInt32LE();
  }
}
