import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { readRegularFile } from "../files/regularFiles.ts";
import { decodeText } from "../tools/textFiles.ts";

/** The files with rules for agents that a session reads by itself; the first one of a folder counts. */
export const CONTEXT_FILE_NAMES: readonly string[] = ["AGENTS.md"];

export interface ContextFile {
  path: string;
  text: string;
}

/** Reads the rules file of each folder, in the order of the folders. */
export async function readContextFiles(
  folders: readonly string[],
  screen: (text: string, path: string) => Promise<string>,
): Promise<ContextFile[]> {
  const files = await Promise.all(folders.map(readFirst));
  const screened = await Promise.all(
    files
      .flatMap((file) => file ?? [])
      .map(async ({ path, text }) => ({ path, text: await screen(text, path) })),
  );
  return screened.filter(({ text }) => text);
}

/** From the root of the file system to the folder itself. */
export function foldersDownTo(folder: string): string[] {
  const path = resolve(folder);
  const parent = dirname(path);
  return parent === path ? [path] : [...foldersDownTo(parent), path];
}

async function readFirst(folder: string): Promise<ContextFile | undefined> {
  for (const name of CONTEXT_FILE_NAMES) {
    const path = join(folder, name);
    // Most folders have no such file. `existsSync` finds that out faster than an asynchronous call.
    if (!existsSync(path)) continue;
    // A file that cannot be read counts as missing.
    const text = await readRegularFile(path)
      .then(decodeText)
      .catch(() => "");
    if (text.trim()) return { path, text };
  }
  return undefined;
}
