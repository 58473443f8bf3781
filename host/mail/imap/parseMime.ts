import { isUtf8 } from "node:buffer";
import { Readable } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ParsedMail, SimpleParserOptions } from "mailparser";
import { charsetNamedIn, decode, isGarbled, PartDecoder, UNDECLARED, withKnownWords } from "./charsets.ts";

/** Large messages are parsed in slices of this size, so that other requests don't have to wait. */
const SLICE_BYTES = 64 * 1024;

/** Parses a message. Links to its inline pictures stay as they are (`cid:`). */
export async function parseMime(source: Buffer, options?: SimpleParserOptions): Promise<ParsedMail> {
  const { simpleParser } = await import("mailparser");
  const parse = (bytes: Buffer, lenience?: SimpleParserOptions) =>
    simpleParser(bytes.length > SLICE_BYTES ? Readable.from(slicesOf(bytes)) : bytes, {
      keepCidLinks: true,
      skipTextLinks: true,
      checksumAlgo: false,
      ...options,
      ...lenience,
    });
  const readable = withUtf8Head(source);
  const mail = await parse(readable);
  return isMisread(mail)
    ? parse(withTrueCharsets(readable), { Iconv: PartDecoder, defaultTextCharset: UNDECLARED })
    : mail;
}

async function* slicesOf(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    yield bytes.subarray(start, start + SLICE_BYTES);
    await nextTurn();
  }
}

/** Converts the headers to UTF-8. Many older mail programs write them in the charset of the body, without saying so. */
function withUtf8Head(source: Buffer): Buffer {
  const blankLine = source.indexOf("\r\n\r\n");
  const head = blankLine === -1 ? source : source.subarray(0, blankLine);
  if (isUtf8(head)) return source;
  return Buffer.concat([toUtf8(head, source), source.subarray(head.length)]);
}

/** The parser reads a file name that is not UTF-8 as Latin-1, so accented letters in a name are suspicious. */
function isMisread({ subject, text, html, attachments }: ParsedMail): boolean {
  return (
    [subject, text, html || ""].some(isGarbled) ||
    attachments.some(({ filename = "" }) => /[\u00a0-\u00ff]/.test(filename) || isGarbled(filename))
  );
}

/**
 * Converts file names to UTF-8. If a part claims to be UTF-8 or ASCII, the claim is removed, so that `PartDecoder`
 * checks its bytes.
 */
function withTrueCharsets(source: Buffer): Buffer {
  const mended = withKnownWords(source.toString("latin1")).replace(
    /^content-(?:type|disposition):.*(?:\r\n[ \t].*){0,4}/gim,
    (header) =>
      header
        .replace(/(?<=[\s;](?:file)?name=)[^\r\n]+/gi, (name) => {
          const bytes = Buffer.from(name, "latin1");
          return isUtf8(bytes) ? name : toUtf8(bytes, source).toString("latin1");
        })
        .replace(/\bcharset(?=\s*=\s*"?(utf-?8|(us-)?ascii)\b)/i, "claimed"),
  );
  return Buffer.from(mended, "latin1");
}

function toUtf8(bytes: Buffer, message: Buffer): Buffer {
  return Buffer.from(decode(bytes, charsetNamedIn(message)));
}
