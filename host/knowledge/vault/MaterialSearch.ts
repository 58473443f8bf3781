import { dirname, join } from "node:path";
import { EXTRACT_NAME } from "../../../shared/knowledge/records.ts";
import type { WikiPage, WikiSearchHit } from "../../../shared/knowledge/wiki.ts";
import { readTextIfThere, walkVisibleFiles } from "../common/files.ts";
import { readLoosely } from "./pageComposition.ts";
import { SOURCE_ENDINGS } from "./SourceFinder.ts";
import type { WikiLayout } from "./WikiLayout.ts";
import { WikiSearchIndex } from "./WikiSearchIndex.ts";

/** Searches the documents themselves: their pages may be in another language, or leave out what is asked for now. */
export class MaterialSearch {
  readonly #layout: WikiLayout;
  readonly #index = new WikiSearchIndex();
  /** By path. Nobody changes what lies in the raw layer. */
  #texts = new Map<string, WikiPage>();

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  async search(query: string, limit?: number): Promise<WikiSearchHit[]> {
    const names = await walkVisibleFiles(this.#layout.raw, SOURCE_ENDINGS, () => {});
    const bundles = new Set(names.filter((name) => name.endsWith(`/${EXTRACT_NAME}`)).map(dirname));
    const texts = new Map<string, WikiPage>();
    for (const name of names) {
      // An original that is a text itself lies beside what was taken from it.
      if (bundles.has(dirname(name)) && !name.endsWith(`/${EXTRACT_NAME}`)) continue;
      const path = `.raw/${name}`;
      const text = this.#texts.get(path) ?? (await this.#read(path));
      if (text) texts.set(path, text);
    }
    this.#texts = texts;
    return this.#index.search([...texts.values()], query, limit);
  }

  async #read(path: string): Promise<WikiPage | undefined> {
    const text = await readTextIfThere(join(this.#layout.root, path));
    const updated = /^> (?:Imported|Collected): (\S+)$/m.exec(text ?? "")?.[1] ?? "";
    return text === undefined ? undefined : { ...readLoosely(path, text), updated };
  }
}
