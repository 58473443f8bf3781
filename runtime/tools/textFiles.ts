import { readFile, realpath, stat } from "node:fs/promises";
import { isMissing, replaceFile } from "../files/atomicFile.ts";

const utf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/** The text of a file that can be written back as it was; anything but UTF-8 is refused. */
export async function readUtf8(file: string): Promise<string> {
  const bytes = await readFile(file);
  try {
    return utf8.decode(bytes);
  } catch {
    throw new Error(`${file} is not a text in UTF-8. Convert it first, or work on it with a program`);
  }
}

/** Writes a whole file at once. A link keeps pointing to it, and its permissions stay. */
export async function replaceText(file: string, text: string): Promise<void> {
  try {
    const target = await realpath(file);
    const { mode } = await stat(target);
    await replaceFile(target, text, mode);
  } catch (error) {
    if (!isMissing(error)) throw error;
    await replaceFile(file, text);
  }
}

/** What is not UTF-8 is, on the computers of our users, mostly the encoding of Chinese Windows. */
export function decodeText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  try {
    return utf8.decode(bytes).replace(/^\uFEFF/, "");
  } catch {
    return new TextDecoder("gb18030").decode(bytes);
  }
}
