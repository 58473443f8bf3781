import { type Dirent, lstatSync, type Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";

/** Tells what a folder's entry is. Windows lists all that OneDrive keeps as links, be it files or folders. */
export async function entryKind(entry: Dirent): Promise<Dirent | Stats> {
  if (!entry.isSymbolicLink()) return entry;
  return lstat(join(entry.parentPath, entry.name)).catch(() => entry);
}

/** For work that runs aside: in the program itself, a drive that does not answer would hold everything up. */
export function entryKindSync(entry: Dirent): Dirent | Stats {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return lstatSync(join(entry.parentPath, entry.name));
  } catch {
    return entry;
  }
}
