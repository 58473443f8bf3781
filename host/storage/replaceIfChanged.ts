import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";

/**
 * Writes the file only if its text differs. That saves time with files that mostly stay the same, since a write that
 * survives a power cut takes long.
 */
export async function replaceIfChanged(path: string, text: string): Promise<void> {
  if ((await readFile(path, "utf8").catch(() => undefined)) === text) return;
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, text);
}
