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

/** Reads a JSON file. Undefined when there is none; fails with a `SyntaxError` when it is damaged. */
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

/**
 * Reads a small text file for which somebody is waiting; undefined when there is none. It reads synchronously, which
 * costs less than asking another thread.
 */
export function readTextSync(path: string): string | undefined {
  const read = () => whenFreeSync(() => readFileSync(path, "utf8"));
  try {
    return read();
  } catch (error) {
    if (!isMissing(error)) throw error;
    return restoreBackupSync(path) ? read() : undefined;
  }
}

/** Copies a damaged file. Call it before the file is replaced, since someone may still want to rescue what it holds. */
export function keepDamagedFile(path: string): Promise<void> {
  return replaceByCopy(damagedName(path), path);
}

export function keepDamagedFileSync(path: string): void {
  copyFileSync(path, damagedName(path));
}

/**
 * Renames a damaged file, and returns its new path. Unlike a copy, this also works when the file can't even be read.
 */
export function putDamagedFileAsideSync(path: string): string {
  const kept = damagedName(path);
  whenFreeSync(() => renameSync(path, kept));
  return kept;
}

function damagedName(path: string): string {
  return `${path}.damaged-${Date.now()}`;
}
