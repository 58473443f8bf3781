import { type Dirent, lstatSync, type Stats } from "node:fs";
import { join } from "node:path";

/** Tells what a folder's entry is. Windows lists all that OneDrive keeps as links, be it files or folders. */
export function entryKind(entry: Dirent): Dirent | Stats {
  if (!entry.isSymbolicLink()) return entry;
  try {
    return lstatSync(join(entry.parentPath, entry.name));
  } catch {
    return entry;
  }
}
