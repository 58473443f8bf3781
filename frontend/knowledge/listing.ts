import { baseName } from "../../shared/fileNames.ts";
import { resolveKnowledgeLink } from "../../shared/knowledge/pageLinks.ts";
import {
  isListedSystemFile,
  type KnowledgeFolderEntry,
  type KnowledgeTreeListing,
} from "../../shared/knowledge/records.ts";
import { percentDecoded } from "../../shared/percentDecoded.ts";

export interface ListedDocument {
  path: string;
  title: string;
}

/** Whether the knowledge base has neither a page nor a category. */
export function isEmpty({ stats, tree }: KnowledgeTreeListing): boolean {
  return stats.pages === 0 && tree.length === 0;
}

/** Every folder with its path, parents before their children. */
function foldersOf(
  entries: KnowledgeFolderEntry[],
  prefix = "",
): { path: string; folder: KnowledgeFolderEntry }[] {
  return entries.flatMap((folder) => [
    { path: prefix + folder.dir, folder },
    ...foldersOf(folder.children, `${prefix}${folder.dir}/`),
  ]);
}

export function categoryPaths({ tree }: KnowledgeTreeListing): string[] {
  return foldersOf(tree).map(({ path }) => path);
}

/**
 * The possible names of the category for unsorted notes. It keeps the name with which it was created, even if the user
 * changes the language.
 */
const DEFAULT_CATEGORIES = ["待整理", "To be sorted"];

export function defaultCategoryOf(categories: readonly string[], newName: string): string {
  return categories.find((path) => DEFAULT_CATEGORIES.includes(path)) ?? newName;
}

/** All files of the knowledge base in the order of the listing, including its indexes and its log. */
export function listedDocuments({ rootFiles, tree }: KnowledgeTreeListing): ListedDocument[] {
  return [
    ...rootFiles.map(({ name, title }) => ({ path: name, title })),
    ...foldersOf(tree).flatMap(({ path, folder }) =>
      folder.files.map(({ name, title }) => ({ path: `${path}/${name}`, title })),
    ),
  ];
}

export function listedPages(listing: KnowledgeTreeListing): ListedDocument[] {
  return listedDocuments(listing).filter(({ path }) => !isListedSystemFile(path));
}

/** Whether the path leads to a source file that pages cite, and not to a page. */
export function isMaterial(path: string): boolean {
  return path.startsWith(".raw/");
}

/** If the link leads to a source file, the path of that file. */
export function materialPath(currentPath: string, link: string): string | undefined {
  const path = resolveKnowledgeLink(currentPath, withoutAnchor(link));
  return isMaterial(path) ? path : undefined;
}

function withoutAnchor(link: string): string {
  return percentDecoded(link.replace(/[#?].*/s, "")).replaceAll("\\", "/");
}

/** Finds a link's document even if its folder is wrong: the file name is the page's title, which only one page has. */
export function resolveDocumentLink(
  listing: KnowledgeTreeListing,
  currentPath: string,
  link: string,
): ListedDocument | undefined {
  const path = resolveKnowledgeLink(currentPath, withoutAnchor(link).replace(/^knowledge\//, ""));
  const documents = listedDocuments(listing);
  return (
    documents.find((document) => document.path === path) ??
    documents.find((document) => baseName(document.path) === baseName(path))
  );
}
