import { isUtf8 } from "node:buffer";
import { access, constants, readFile, realpath, stat } from "node:fs/promises";
import { isMissing, replaceFile } from "../files/atomicFile.ts";

const utf8 = new TextDecoder();
const gb18030 = new TextDecoder("gb18030");

/** The text of a file that can be written back as it was; anything but UTF-8 is refused. */
export async function readUtf8(file: string): Promise<string> {
  const bytes = await readFile(file);
  if (isUtf8(bytes)) return bytes.toString();
  throw new Error(`${file} is not a text in UTF-8. Convert it first, or work on it with a program`);
}

/** Writes a whole file at once. A link keeps pointing to it, and its permissions stay. */
export async function replaceText(file: string, text: string): Promise<void> {
  try {
    const target = await realpath(file);
    const found = await stat(target);
    if (!found.isFile()) throw new Error(`${file} is no ordinary file`);
    // To put another file in its place, the folder's permissions would be enough.
    await access(target, constants.W_OK);
    await replaceFile(target, text, found.mode);
  } catch (error) {
    if (!isMissing(error)) throw error;
    await replaceFile(file, text);
  }
}

/** The text of a file, nothing for one that is none. */
export function textIn(bytes: Uint8Array): string | undefined {
  // Most of what is no text tells so at once, and large films need not be decoded for it.
  const isWide = bytes[0] === 0xff || bytes[0] === 0xfe;
  if (!isWide && bytes.subarray(0, 8_192).includes(0)) return undefined;
  const text = decodeText(bytes);
  return text.includes("\0") ? undefined : text;
}

/** What is not UTF-8 is, on the computers of our users, mostly the encoding of Chinese Windows. */
export function decodeText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  const text = utf8.decode(bytes);
  return isUtf8(bytes) || isDamagedUtf8(text) ? text : gb18030.decode(bytes);
}

/** Commands like `head -c` cut characters in two. A text in another encoding gives hardly any whole ones. */
function isDamagedUtf8(text: string): boolean {
  const [sample = ""] = /[^\0-\x7F].{0,10000}/s.exec(text) ?? [];
  const broken = sample.match(/\uFFFD/g)?.length ?? 0;
  const whole = sample.match(/[^\0-\u07FF\uFFFD]/g)?.length ?? 0;
  return whole > broken;
}
