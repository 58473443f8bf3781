import { Transform, type TransformCallback } from "node:stream";
import { unmarkedEncoding } from "../../../shared/unmarkedEncoding.ts";

/** Declarations stand at the beginning, if anywhere. */
const DECLARED_WITHIN = 64 * 1024;

/** For what declares no charset, or one that it does not keep to. */
export const UNDECLARED = "undeclared";

const [SHIFT_OUT, SHIFT_IN] = ["\x0e", "\x0f"];
const SHIFTED = new RegExp(`${SHIFT_OUT}([^${SHIFT_IN}\\r\\n]*)${SHIFT_IN}?`, "g");

/** Encodings of seven bits that `TextDecoder` lacks: what stands between marks is another one without its highest bits. */
const SEVEN_BIT = {
  "hz-gb-2312": { encoding: "gbk", marked: /~\{((?:[!-w][!-~])*)(?:~\})?/g },
  "iso-2022-cn": { encoding: "gbk", marked: SHIFTED },
  "iso-2022-kr": { encoding: "euc-kr", marked: SHIFTED },
};

/** Whether the usual decoding has failed here. The last character of a text that is cut off says nothing. */
export function isGarbled(text = ""): boolean {
  return /\uFFFD(?!\s*$)|\p{Cc}\$\)|~\{/u.test(text);
}

/** The first charset that a message or a page names. */
export function charsetNamedIn(bytes: Buffer): string {
  const start = bytes.toString("latin1", 0, DECLARED_WITHIN);
  return /charset\s*=\s*["']?([\w-]+)/i.exec(start)?.[1] ?? UNDECLARED;
}

/** For bytes that are not UTF-8. Where no other charset is named, the bytes themselves tell. */
export function decode(bytes: Buffer, named: string): string {
  const charset = named.toLowerCase();
  if (isSevenBit(charset)) {
    const { encoding, marked } = SEVEN_BIT[charset];
    const eightBit = bytes
      .toString("latin1")
      .replace(marked, (_, pairs: string) =>
        pairs.replace(/[!-~]/g, (half) => String.fromCharCode(half.charCodeAt(0) | 0x80)),
      )
      // Removes the marks that name the character set of what follows: they are no part of the text.
      .replace(/\p{Cc}\$[)*][A-H]/gu, "");
    return decode(Buffer.from(eightBit, "latin1"), encoding);
  }
  try {
    if (!/^(utf-?8|(us-)?ascii)$/.test(charset)) return new TextDecoder(charset).decode(bytes);
  } catch {
    // There is no such charset.
  }
  return new TextDecoder(unmarkedEncoding(bytes)).decode(bytes);
}

/** Gives the words of a header that are written in seven bits a form which the parser knows. */
export function withKnownWords(source: string): string {
  return source.replace(/=\?([\w-]+)\?b\?([^?\s]*)\?=/gi, (word, charset: string, content: string) => {
    if (!isSevenBit(charset.toLowerCase())) return word;
    const text = decode(Buffer.from(content, "base64"), charset);
    return `=?utf-8?B?${Buffer.from(text).toString("base64")}?=`;
  });
}

/** Decodes one part of a message for the parser, which hands over the name of its charset. */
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

/** The last character may be cut off. */
function utf8Text(bytes: Buffer): string | undefined {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return undefined;
  }
}
