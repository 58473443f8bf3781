import { posix } from "node:path";
import { EXTRACT_NAME } from "../../../shared/knowledge/records.ts";
import type { WikiPage, WikiSearchHit } from "../../../shared/knowledge/wiki.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { readTextIfThere, walkVisibleFiles } from "../common/files.ts";
import { withSlashes } from "../common/text.ts";
import { readLoosely } from "./pageComposition.ts";
import { namesIn, SOURCE_ENDINGS } from "./SourceFinder.ts";
import type { WikiLayout } from "./WikiLayout.ts";
import { WikiSearchIndex } from "./WikiSearchIndex.ts";

/** Searches the documents themselves: their pages may be in another language, or leave out what is asked for now. */
export class MaterialSearch {
  readonly #layout: WikiLayout;
  readonly #index = new WikiSearchIndex();
  /** By path. Nobody changes what lies in the raw layer. */
  readonly #texts = new Map<string, WikiPage>();

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  async search(query: string, limit?: number): Promise<WikiSearchHit[]> {
    return this.#index.search(await this.#read(await this.#paths()), query, limit);
  }

  /** One that a search has gone through. */
  textAt(path: string): WikiPage | undefined {
    return this.#texts.get(path);
  }

  /** Those that no page rests on yet. This year's prices hold from the moment they are taken in. */
  async waiting(pages: readonly WikiPage[]): Promise<WikiPage[]> {
    const paths = await this.#paths();
    if (paths.length === 0) return [];
    const cited = pages.flatMap(({ sources }) => sources.flatMap(placesInRawLayer));
    const taken = new Set([...cited, ...cited.map(posix.dirname)]);
    return this.#read(paths.filter((path) => !taken.has(isExtract(path) ? posix.dirname(path) : path)));
  }

  async #paths(): Promise<string[]> {
    const names = await walkVisibleFiles(this.#layout.raw, SOURCE_ENDINGS, () => {});
    const bundles = new Set(names.filter(isExtract).map(posix.dirname));
    // An original that is a text itself lies beside what was taken from it.
    const texts = names.filter((name) => isExtract(name) || !bundles.has(posix.dirname(name)));
    return texts.map((name) => `.raw/${name}`);
  }

  async #read(paths: readonly string[]): Promise<WikiPage[]> {
    const texts: WikiPage[] = [];
    for (const path of paths) {
      const known = this.#texts.get(path);
      const text = known ?? (await this.#readOne(path));
      if (!text) continue;
      this.#texts.set(path, text);
      texts.push(text);
    }
    return texts;
  }

  async #readOne(path: string): Promise<WikiPage | undefined> {
    const text = await readTextIfThere(this.#layout.absolute(path));
    const updated = /^> (?:Imported|Collected): (\S+)$/m.exec(text ?? "")?.[1] ?? "";
    return text === undefined ? undefined : { ...readLoosely(path, text), updated };
  }
}

const isExtract = (path: string) => path.endsWith(`/${EXTRACT_NAME}`);

/** A page names its sources absolutely, from the root or as links. */
function placesInRawLayer(source: string): string[] {
  const names = source.includes("](")
    ? namesIn(source).map(({ written }) => percentDecoded(written))
    : [source];
  return names.map((name) => withSlashes(name).replace(/^.*?(?=\.raw\/)/, ""));
}
