import { type Dirent, lstatSync, type Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";

/**
 * Tells whether a folder's entry is a file or a folder. Windows reports everything in OneDrive as a link, so links are
 * looked at once more.
 */
export async function entryKind(entry: Dirent): Promise<Dirent | Stats> {
  if (!entry.isSymbolicLink()) return entry;
  return lstat(join(entry.parentPath, entry.name)).catch(() => entry);
}

/**
 * Like `entryKind`, but synchronous. Only for work in a thread of its own: in the main thread, a drive that does not
 * answer would block the whole program.
 */
export function entryKindSync(entry: Dirent): Dirent | Stats {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return lstatSync(join(entry.parentPath, entry.name));
  } catch {
    return entry;
  }
}
