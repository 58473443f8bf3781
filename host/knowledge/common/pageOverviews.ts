import type {
  KnowledgeFileEntry,
  KnowledgeFolderEntry,
  KnowledgeGraph,
} from "../../../shared/knowledge/records.ts";
import { compareChinese } from "./text.ts";

export interface ListedFile {
  path: string;
  title: string;
  size: number;
}

/**
 * Builds the sorted tree of folders and returns its root. Folders without files are in it only if `folderPaths` names
 * them.
 */
export function buildFolderTree(
  files: readonly ListedFile[],
  folderPaths: readonly string[] = [],
): KnowledgeFolderEntry {
  const root: KnowledgeFolderEntry = { dir: "", files: [], children: [] };
  const folders = new Map([["", root]]);
  const folderAt = (path: string): KnowledgeFolderEntry => {
    let folder = folders.get(path);
    if (!folder) {
      const [parent, dir] = splitPath(path);
      folder = { dir, files: [], children: [] };
      folders.set(path, folder);
      folderAt(parent).children.push(folder);
    }
    return folder;
  };
  for (const path of folderPaths) folderAt(path);
  for (const { path, title, size } of files) {
    const [folder, name] = splitPath(path);
    folderAt(folder).files.push({ name, title, size } satisfies KnowledgeFileEntry);
  }
  for (const folder of folders.values()) {
    folder.files.sort((left, right) => compareChinese(left.name, right.name));
    folder.children.sort((left, right) => compareChinese(left.dir, right.dir));
  }
  return root;
}

function splitPath(path: string): [folder: string, name: string] {
  const slash = path.lastIndexOf("/");
  return [path.slice(0, Math.max(slash, 0)), path.slice(slash + 1)];
}

export function statsOf(pages: readonly ListedFile[]): { pages: number; size: number } {
  return { pages: pages.length, size: pages.reduce((sum, { size }) => sum + size, 0) };
}

/** Leaves one link between any two pages, whatever its direction: the graph draws a single line for each pair. */
export function oneLinkForEachPair(links: KnowledgeGraph["links"]): KnowledgeGraph["links"] {
  const pairs = new Set<string>();
  return links.filter(({ source, target }) => {
    const pair = [source, target].sort().join("\0");
    return source !== target && !pairs.has(pair) && pairs.add(pair);
  });
}
