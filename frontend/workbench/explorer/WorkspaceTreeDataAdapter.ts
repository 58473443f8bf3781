import type { DirectoryEntry } from "../../shell/desktopBridge/fileSystem.ts";

export interface WorkspaceTreeNode extends DirectoryEntry {
  /** The path of the file or folder. */
  id: string;
  /** The folder's listing is being read. */
  loading: boolean;
  /** Absent for an entry that cannot be opened: a file, or a folder that is known to be empty. */
  children?: WorkspaceTreeNode[];
}

/** Turns cached listings into the tree's nodes. Closed folders get no child nodes, so what they hold costs nothing. */
export const WorkspaceTreeDataAdapter = {
  build(
    rootEntries: readonly DirectoryEntry[],
    entryCache: ReadonlyMap<string, readonly DirectoryEntry[]>,
    loadingDirectories: ReadonlySet<string>,
    expandedDirectories: ReadonlySet<string> = new Set(),
    includeCollapsedDescendants = false,
  ): WorkspaceTreeNode[] {
    const childrenOf = ({ path, isDirectory }: DirectoryEntry): WorkspaceTreeNode[] | undefined => {
      if (!isDirectory) return undefined;
      const entries = entryCache.get(path);
      if (entries?.length === 0) return undefined;
      const isNeeded = includeCollapsedDescendants || expandedDirectories.has(path);
      return (isNeeded && entries?.map(nodeOf)) || [];
    };
    const nodeOf = (entry: DirectoryEntry): WorkspaceTreeNode => ({
      ...entry,
      id: entry.path,
      loading: loadingDirectories.has(entry.path),
      children: childrenOf(entry),
    });
    return rootEntries.map(nodeOf);
  },
};
