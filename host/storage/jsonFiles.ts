import { copyFileSync, readFileSync, renameSync } from "node:fs";
import { readFile } from "node:fs/promises";
import {
  isMissing,
  replaceByCopy,
  restoreBackup,
  restoreBackupSync,
  whenFree,
  whenFreeSync,
} from "../../runtime/files/atomicFile.ts";

/** The document in a file; undefined without a file, a `SyntaxError` for a damaged one. */
export async function readJsonFile(path: string): Promise<unknown> {
  const read = () => whenFree(() => readFile(path, "utf8"));
  let text: string;
  try {
    text = await read();
  } catch (error) {
    if (!isMissing(error)) throw error;
    if (!(await restoreBackup(path))) return undefined;
    text = await read();
  }
  return JSON.parse(text);
}

/** The same for the text of a small file that somebody waits for: it costs less than asking another thread. */
export function readTextSync(path: string): string | undefined {
  const read = () => whenFreeSync(() => readFileSync(path, "utf8"));
  try {
    return read();
  } catch (error) {
    if (!isMissing(error)) throw error;
    return restoreBackupSync(path) ? read() : undefined;
  }
}

/** To be called before a damaged file is replaced: someone may still want to rescue what it holds. */
export function keepDamagedFile(path: string): Promise<void> {
  return replaceByCopy(damagedName(path), path);
}

export function keepDamagedFileSync(path: string): void {
  copyFileSync(path, damagedName(path));
}

/**
 * The same for a file that may be no more readable than it makes sense: what is only renamed need not be read. Gives
 * its new path.
 */
export function putDamagedFileAsideSync(path: string): string {
  const kept = damagedName(path);
  whenFreeSync(() => renameSync(path, kept));
  return kept;
}

function damagedName(path: string): string {
  return `${path}.damaged-${Date.now()}`;
}
