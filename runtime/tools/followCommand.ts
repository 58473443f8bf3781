import { hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";

const LARGEST = 25 * 2 ** 20;

/** The hashes of those that can be read, by file. */
export async function contentsOf(files: readonly string[]): Promise<Record<string, string>> {
  const contents = files.map(async (file) => {
    const found = await stat(file).catch(() => undefined);
    const isReadable = found?.isFile() && found.size <= LARGEST;
    const bytes = isReadable ? await readFile(file).catch(() => undefined) : undefined;
    return bytes ? [[file, hash("sha256", bytes)]] : [];
  });
  return Object.fromEntries((await Promise.all(contents)).flat());
}
