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

/** Without a page and without a category. */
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

/** All files in the order of the listing, the indexes and the log among them. */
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

/** A link with the wrong folder still finds its page: the file's name is the title, which only one page has. */
export function resolveDocumentLink(
  listing: KnowledgeTreeListing,
  currentPath: string,
  link: string,
): ListedDocument | undefined {
  const target = percentDecoded(link.replace(/[#?].*/s, "")).replaceAll("\\", "/");
  const path = resolveKnowledgeLink(currentPath, target.replace(/^knowledge\//, ""));
  const documents = listedDocuments(listing);
  return (
    documents.find((document) => document.path === path) ??
    documents.find((document) => baseName(document.path) === baseName(path))
  );
}
