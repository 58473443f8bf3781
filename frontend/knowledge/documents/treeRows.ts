import { foldText } from "../../../shared/foldText.ts";
import {
  isListedSystemFile,
  type KnowledgeFileEntry,
  type KnowledgeFolderEntry,
  type KnowledgeTreeListing,
} from "../../../shared/knowledge/records.ts";

export interface TreeRow {
  path: string;
  title: string;
  depth: number;
  /** Only set for a folder. `count` is the number of matching pages in it and in all folders below. */
  folder?: { count: number; isExpanded: boolean };
}

/** The rows that the tree shows. `filter` comes from `foldText`; while it is set, all folders with a match are open. */
export function treeRows(
  { rootFiles, tree }: KnowledgeTreeListing,
  filter: string,
  expanded: ReadonlySet<string>,
): TreeRow[] {
  const pageRows = (files: KnowledgeFileEntry[], prefix: string, depth: number): TreeRow[] =>
    files
      .filter(({ name, title }) => foldText(`${title} ${name}`).includes(filter))
      .map(({ name, title }) => ({ path: prefix + name, title, depth }))
      .filter(({ path }) => !isListedSystemFile(path));

  const visit = (
    folder: KnowledgeFolderEntry,
    prefix: string,
    depth: number,
  ): { rows: TreeRow[]; count: number } => {
    const path = prefix + folder.dir;
    const pages = pageRows(folder.files, `${path}/`, depth + 1);
    const below = folder.children.map((child) => visit(child, `${path}/`, depth + 1));
    const count = below.reduce((sum, child) => sum + child.count, pages.length);
    if (filter && count === 0) return { rows: [], count };
    const isExpanded = filter !== "" || expanded.has(path);
    const content = isExpanded ? [...pages, ...below.flatMap(({ rows }) => rows)] : [];
    return { rows: [{ path, title: folder.dir, depth, folder: { count, isExpanded } }, ...content], count };
  };
  return [...pageRows(rootFiles, "", 0), ...tree.flatMap((folder) => visit(folder, "", 0).rows)];
}
