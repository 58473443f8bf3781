/*
 * Resolves a path to the sources that can be shown for it. A path in the raw folder leads to the
 * document beside an extracted text; any other path is looked up as a page, whose cited sources
 * are opened one by one. `sourcesOf` and `opened` call each other to pass through pages that stand
 * for documents, and share `followed` so that this ends.
 */
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { EXTRACT_NAME, isEvidenceCategory, type KnowledgeSource } from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { isInside } from "../../storage/isInside.ts";
import { isHidden } from "../common/files.ts";
import { type CitedSource, SourceFinder } from "./SourceFinder.ts";
import type { WikiLayout } from "./WikiLayout.ts";

/** What the page or the text at a path rests on. Of a document that was taken in, that is the file and not its text. */
export async function openableSources(
  layout: WikiLayout,
  pages: readonly WikiPage[],
  path: string,
): Promise<KnowledgeSource[]> {
  const finder = new SourceFinder(layout, pages);
  const followed = new Set<WikiPage>();
  const sourcesOf = async (page: WikiPage | undefined): Promise<KnowledgeSource[]> =>
    page ? (await Promise.all((await finder.find(page)).map(opened))).flat() : [];
  const pageAt = (wanted: string) => pages.find((page) => page.path === wanted);

  const opened = async ({ raw, kind, path: file }: CitedSource): Promise<KnowledgeSource[]> => {
    if (!file) return [{ name: raw, ...(kind === "external" && { path: raw }) }];
    const page = pageAt(layout.relativeToRoot(file));
    // Such a page only stands for a document.
    if (page && isEvidenceCategory(page.type)) {
      // Pages that cite each other would otherwise be followed forever. The page is added before
      // anything is awaited, because `Promise.all` runs several of these calls side by side.
      const isNew = !followed.has(page);
      followed.add(page);
      return isNew ? sourcesOf(page) : [];
    }
    // An ordinary page is itself the source, and its own sources are not followed.
    if (page) return [{ name: page.title, path: page.path }];
    const original = await originalOf(file);
    return [{ name: basename(original), path: layout.relativeToRoot(original) }];
  };

  const file = layout.absolute(path);
  if (!isInside(layout.raw, file)) return distinctSources(await sourcesOf(pageAt(path)));
  const original = await originalOf(file);
  // The same path means that no other document was found behind the file, so there is nothing more
  // to open.
  return original === file ? [] : [{ name: basename(original), path: layout.relativeToRoot(original) }];
}

/** The text that was taken from a document lies alone with it. */
async function originalOf(file: string): Promise<string> {
  if (basename(file) !== EXTRACT_NAME) return file;
  const names = await readdir(dirname(file)).catch(() => []);
  const [original, another] = names.filter((name) => name !== EXTRACT_NAME && !isHidden(name));
  // With two or more candidates the original is unclear, so the extracted text stands for itself,
  // as it does when the folder cannot be read.
  return original && !another ? join(dirname(file), original) : file;
}

function distinctSources(sources: readonly KnowledgeSource[]): KnowledgeSource[] {
  // Of sources with the same key, the last one wins but takes the place of the first.
  return [...new Map(sources.map((source) => [source.path ?? source.name, source])).values()];
}
