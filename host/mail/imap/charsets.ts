import { Transform, type TransformCallback } from "node:stream";
import { unmarkedEncoding } from "../../../shared/unmarkedEncoding.ts";

/** How far the beginning of a message is searched for the name of its charset. */
const DECLARED_WITHIN = 64 * 1024;

/** Stands for the charset of a text that names none, or a wrong one. */
export const UNDECLARED = "undeclared";

const [SHIFT_OUT, SHIFT_IN] = ["\x0e", "\x0f"];
const SHIFTED = new RegExp(`${SHIFT_OUT}([^${SHIFT_IN}\\r\\n]*)${SHIFT_IN}?`, "g");

/**
 * 7-bit encodings that `TextDecoder` lacks. Between certain marks, the text is in another encoding, with the highest
 * bit of each byte removed.
 */
const SEVEN_BIT = {
  "hz-gb-2312": { encoding: "gbk", marked: /~\{((?:[!-w][!-~])*)(?:~\})?/g },
  "iso-2022-cn": { encoding: "gbk", marked: SHIFTED },
  "iso-2022-kr": { encoding: "euc-kr", marked: SHIFTED },
};

/**
 * Whether a text shows signs of a wrong decoding. Its last character doesn't count, because the text may have been cut
 * off in the middle of it.
 */
export function isGarbled(text = ""): boolean {
  return /\uFFFD(?!\s*$)|\p{Cc}\$\)|~\{/u.test(text);
}

/** The first charset that a message or its HTML names. */
export function charsetNamedIn(bytes: Buffer): string {
  const start = bytes.toString("latin1", 0, DECLARED_WITHIN);
  return /charset\s*=\s*["']?([\w-]+)/i.exec(start)?.[1] ?? UNDECLARED;
}

/** Decodes bytes that are not UTF-8. If no other charset is named, it is guessed from the bytes. */
export function decode(bytes: Buffer, named: string): string {
  const charset = named.toLowerCase();
  if (isSevenBit(charset)) {
    const { encoding, marked } = SEVEN_BIT[charset];
    const eightBit = bytes
      .toString("latin1")
      .replace(marked, (_, pairs: string) =>
        pairs.replace(/[!-~]/g, (half) => String.fromCharCode(half.charCodeAt(0) | 0x80)),
      )
      // These marks only name the character set of the text after them, so they are removed.
      .replace(/\p{Cc}\$[)*][A-H]/gu, "");
    return decode(Buffer.from(eightBit, "latin1"), encoding);
  }
  try {
    if (!/^(utf-?8|(us-)?ascii)$/.test(charset)) return new TextDecoder(charset).decode(bytes);
  } catch {
    // `TextDecoder` doesn't know this charset, so it is guessed below.
  }
  return new TextDecoder(unmarkedEncoding(bytes)).decode(bytes);
}

/** Converts encoded words in headers to UTF-8 if they are in a 7-bit encoding that the mail parser doesn't know. */
export function withKnownWords(source: string): string {
  return source.replace(/=\?([\w-]+)\?b\?([^?\s]*)\?=/gi, (word, charset: string, content: string) => {
    if (!isSevenBit(charset.toLowerCase())) return word;
    const text = decode(Buffer.from(content, "base64"), charset);
    return `=?utf-8?B?${Buffer.from(text).toString("base64")}?=`;
  });
}

/** Decodes one part of a message. The mail parser creates it, and passes the name of the part's charset. */
export class PartDecoder extends Transform {
  readonly #charset: string;
  readonly #chunks: Buffer[] = [];

  constructor(charset: string) {
    super();
    this.#charset = charset;
  }

  override _transform(chunk: Buffer, _: BufferEncoding, done: TransformCallback): void {
    this.#chunks.push(chunk);
    done();
  }

  override _flush(done: TransformCallback): void {
    const bytes = Buffer.concat(this.#chunks);
    const isNamed = this.#charset !== UNDECLARED;
    const text = isNamed
      ? decode(bytes, this.#charset)
      : (utf8Text(bytes) ?? decode(bytes, charsetNamedIn(bytes)));
    done(null, Buffer.from(text));
  }
}

function isSevenBit(charset: string): charset is keyof typeof SEVEN_BIT {
  return Object.hasOwn(SEVEN_BIT, charset);
}

/** The text, or undefined if the bytes are not UTF-8. The last character may be cut off. */
function utf8Text(bytes: Buffer): string | undefined {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return undefined;
  }
}
