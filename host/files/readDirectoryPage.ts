import type { Dirent } from "node:fs";
import { opendir, stat } from "node:fs/promises";
import { join } from "node:path";
import { entryKind } from "../../runtime/files/entryKind.ts";
import type { DirectoryPage } from "../../shared/api/files.ts";

const MAX_ENTRIES = 20_000;

/** The entries of a folder, subfolders first. Reading stops at the limit. */
export async function readDirectoryPage(path: string, requestedLimit: number): Promise<DirectoryPage> {
  const limit = Number.isFinite(requestedLimit)
    ? Math.min(Math.max(Math.floor(requestedLimit), 1), MAX_ENTRIES)
    : MAX_ENTRIES;
  const found: Dirent[] = [];
  let truncated = false;
  for await (const entry of await opendir(path, { bufferSize: 256 })) {
    truncated = found.length === limit;
    if (truncated) break;
    found.push(entry);
  }
  const naturalOrder = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  const entries = (await Promise.all(found.map((entry) => describe(path, entry)))).sort(
    (a, b) => Number(b.isDir) - Number(a.isDir) || naturalOrder.compare(a.name, b.name),
  );
  return { entries, total: entries.length + (truncated ? 1 : 0), truncated };
}

/** Describes one entry. A link to a folder counts as a folder, and a link that leads nowhere as a file. */
async function describe(folder: string, entry: Dirent): Promise<DirectoryPage["entries"][number]> {
  const path = join(folder, entry.name);
  const isListedAsLink = entry.isSymbolicLink();
  const isDir = isListedAsLink
    ? await stat(path).then(
        (target) => target.isDirectory(),
        () => false,
      )
    : entry.isDirectory();
  const isLink = (await entryKind(entry)).isSymbolicLink();
  return { name: entry.name, path, isDir, isLink, size: 0, mtime: null };
}
