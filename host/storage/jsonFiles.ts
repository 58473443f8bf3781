import { readFile } from "node:fs/promises";
import { isMissing, replaceByCopy, restoreBackup } from "../../runtime/files/atomicFile.ts";

/** The document in a file; undefined without a file, a `SyntaxError` for a damaged one. */
export async function readJsonFile(path: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if (!isMissing(error)) throw error;
    if (!(await restoreBackup(path))) return undefined;
    text = await readFile(path, "utf8");
  }
  return JSON.parse(text);
}

/** To be called before a damaged file is replaced: someone may still want to rescue what it holds. */
export function keepDamagedFile(path: string): Promise<void> {
  return replaceByCopy(`${path}.damaged-${Date.now()}`, path);
}
