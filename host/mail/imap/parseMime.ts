import { isUtf8 } from "node:buffer";
import { Readable } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ParsedMail, SimpleParserOptions } from "mailparser";

/** In one piece, a large message would stall every other request. */
const SLICE_BYTES = 64 * 1024;

/** Inline pictures stay `cid:` links. */
export async function parseMime(source: Buffer, options?: SimpleParserOptions): Promise<ParsedMail> {
  const { simpleParser } = await import("mailparser");
  const parse = (bytes: Buffer) =>
    simpleParser(bytes.length > SLICE_BYTES ? Readable.from(slicesOf(bytes)) : bytes, {
      keepCidLinks: true,
      skipTextLinks: true,
      checksumAlgo: false,
      ...options,
    });
  const readable = withUtf8Head(source);
  const mail = await parse(readable);
  // The parser takes a file name that is not UTF-8 for Latin-1.
  const mayBeMisread = mail.attachments.some(({ filename = "" }) => /[\u00a0-\u00ff]/.test(filename));
  return mayBeMisread ? parse(withUtf8FileNames(readable)) : mail;
}

async function* slicesOf(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    yield bytes.subarray(start, start + SLICE_BYTES);
    await nextTurn();
  }
}

/** Many older mail programs write headers in the body's own charset, without saying so. */
function withUtf8Head(source: Buffer): Buffer {
  const blankLine = source.indexOf("\r\n\r\n");
  const head = blankLine === -1 ? source : source.subarray(0, blankLine);
  if (isUtf8(head)) return source;
  return Buffer.concat([toUtf8(head, source), source.subarray(head.length)]);
}

function withUtf8FileNames(source: Buffer): Buffer {
  const mended = source.toString("latin1").replace(/(?<=[\s;](?:file)?name=)[^\r\n]+/gi, (name) => {
    const bytes = Buffer.from(name, "latin1");
    return isUtf8(bytes) ? name : toUtf8(bytes, source).toString("latin1");
  });
  return Buffer.from(mended, "latin1");
}

/** By the first charset that the message declares; where that cannot be it, most of our users' mail is Chinese. */
function toUtf8(bytes: Buffer, message: Buffer): Buffer {
  const declared = /charset\s*=\s*"?([\w-]+)/i.exec(message.toString("latin1", 0, SLICE_BYTES))?.[1];
  const charset = declared && !/^(utf-?8|us-ascii)$/i.test(declared) ? declared : "gb18030";
  try {
    return Buffer.from(new TextDecoder(charset).decode(bytes));
  } catch {
    return Buffer.from(new TextDecoder("gb18030").decode(bytes));
  }
}
