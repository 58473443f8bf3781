import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";

/** For files that are made anew at every start, and mostly come out the same. */
export async function replaceIfChanged(path: string, text: string): Promise<void> {
  if ((await readFile(path, "utf8").catch(() => undefined)) === text) return;
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, text);
}
