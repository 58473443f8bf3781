import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

const MAX_DEPTH = 4;

/** Links are followed: one that leads to a file counts as a file. */
export async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false;
}

export async function firstFile(paths: string[]): Promise<string | null> {
  for (const path of paths) if (await isFile(path)) return path;
  return null;
}

/**
 * Looks for a program at these relative paths. If it isn't there, searches the folder for the file names alone, since
 * archives differ in their layout.
 */
export async function findExecutable(folder: string, names: string[]): Promise<string | null> {
  const paths = names.map((name) => name.split(/[\\/]/));
  const expected = await firstFile(paths.map((segments) => join(folder, ...segments)));
  if (expected) return expected;
  const wanted = new Set(paths.map((segments) => segments.at(-1)?.toLowerCase()));
  const folders = [{ path: folder, depth: 0 }];
  for (const { path, depth } of folders) {
    for (const entry of await readdir(path, { withFileTypes: true }).catch(() => [])) {
      const found = join(path, entry.name);
      if (entry.isFile() && wanted.has(entry.name.toLowerCase())) return found;
      if (entry.isDirectory() && depth < MAX_DEPTH) folders.push({ path: found, depth: depth + 1 });
    }
  }
  return null;
}
