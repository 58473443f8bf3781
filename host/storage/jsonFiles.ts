import { copyFileSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import {
  isMissing,
  replaceByCopy,
  restoreBackup,
  restoreBackupSync,
} from "../../runtime/files/atomicFile.ts";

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

/** The same for the text of a small file that somebody waits for: it costs less than asking another thread. */
export function readTextSync(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if (!isMissing(error)) throw error;
    return restoreBackupSync(path) ? readFileSync(path, "utf8") : undefined;
  }
}

/** To be called before a damaged file is replaced: someone may still want to rescue what it holds. */
export function keepDamagedFile(path: string): Promise<void> {
  return replaceByCopy(damagedName(path), path);
}

export function keepDamagedFileSync(path: string): void {
  copyFileSync(path, damagedName(path));
}

function damagedName(path: string): string {
  return `${path}.damaged-${Date.now()}`;
}
