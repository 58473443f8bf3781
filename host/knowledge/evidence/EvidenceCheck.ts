import { dirname, join, posix } from "node:path";
import { runAside } from "../../../runtime/aside/runAside.ts";
import {
  EXTRACT_NAME,
  isEvidenceCategory,
  type KnowledgeEvidenceSummary,
} from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { fileSignature, readTextIfThere, statOf, walkVisibleFiles } from "../common/files.ts";
import { markFences } from "../common/markdown.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { type CitedSource, isMissing, SOURCE_ENDINGS, SourceFinder } from "../vault/SourceFinder.ts";
import type { WikiLayout } from "../vault/WikiLayout.ts";
import type { EvidenceCandidate } from "./candidates.ts";
import type { Comparison } from "./compareAside.ts";
import { parseDocument } from "./parseDocument.ts";

const LIMIT = { ms: 60_000, message: "页面与来源的核对耗时过长" };

export interface EvidenceArticle {
  path: string;
  /** Figures, dates and quotations of the page that none of its sources contains. */
  suspects: EvidenceCandidate[];
  references: CitedSource[];
  /** The page's header says that it is archived. Such a page needs no sources. */
  isArchived: boolean;
}

const ARCHIVED_LINE = /^\s*>\s*(已归档|Archived)\s*[:：]/i;

/**
 * Checks whether the figures, dates and quotations of pages stand in the files that they cite. The comparison runs in
 * another thread. Its result for a page is kept until the page or one of its sources changes.
 */
export class EvidenceCheck {
  readonly #layout: WikiLayout;
  /** Runs one check after another, so that a second one can use the results of the first. */
  readonly #queue = new SerialQueue();
  readonly #known = new WeakMap<WikiPage, { sources: string; suspects: EvidenceCandidate[] }>();

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  check(pages: readonly WikiPage[]): Promise<EvidenceArticle[]> {
    return this.#queue.run(async () => {
      const finder = new SourceFinder(this.#layout, pages);
      const signatures = new Map<string, Promise<string>>();
      const signatureOf = (file: string) => {
        const signature = signatures.get(file) ?? signatureOfSource(file);
        signatures.set(file, signature);
        return signature;
      };
      const slices = new TimeSlices();
      const cited: { page: WikiPage; references: CitedSource[]; sources: string }[] = [];
      const open = new Map<WikiPage, Comparison>();
      for (const page of pages) {
        // A page that holds the text of a document is a source itself, so there is nothing to compare it with.
        if (isEvidenceCategory(page.type)) continue;
        const references = await finder.find(page);
        const files = references.flatMap(({ path }) => path ?? []);
        const sources = (await Promise.all(files.map(signatureOf))).join("\n");
        cited.push({ page, references, sources });
        const isKnown = files.length === 0 || this.#known.get(page)?.sources === sources;
        if (!isKnown) open.set(page, { page: this.#layout.absolute(page.path), sources: files });
        if (slices.isOver) await slices.next();
      }
      const found = await compare([...open.values()]);
      const foundOf = new Map([...open.keys()].map((page, place) => [page, found[place] ?? []]));
      return cited.map(({ page, references, sources }) => {
        const suspects = foundOf.get(page);
        if (suspects) this.#known.set(page, { sources, suspects });
        const known = this.#known.get(page);
        return {
          path: page.path,
          references,
          suspects: known?.sources === sources ? known.suspects : [],
          isArchived: parseDocument(page.content).header.some((line) => ARCHIVED_LINE.test(line)),
        };
      });
    });
  }

  /**
   * Returns the texts in `.raw/` that no page cites. Those that brought nothing new, according to the log, are left
   * out.
   */
  async unreferencedSources(
    pages: readonly WikiPage[],
    articles: readonly EvidenceArticle[],
  ): Promise<string[]> {
    const { raw, log } = this.#layout;
    const cited = new Set(articles.flatMap(({ references }) => references.flatMap(({ path }) => path ?? [])));
    const finder = new SourceFinder(this.#layout, pages);
    for (const page of pages) {
      if (!isEvidenceCategory(page.type) || !cited.has(this.#layout.absolute(page.path))) continue;
      for (const { path } of await finder.find(page)) if (path) cited.add(path);
    }
    const disposed = noMaterialPaths((await readTextIfThere(log)) ?? "");
    const citedFolders = new Set([...cited].map((path) => dirname(path)));
    const texts = await walkVisibleFiles(raw, SOURCE_ENDINGS, () => {});
    // Each imported document has a folder of its own, with the original and the text extracted from it. Only that text
    // is listed, and only if no page cites either of the two.
    const extracts = new Set(texts.filter((path) => posix.basename(path) === EXTRACT_NAME));
    const isAccountedFor = (path: string) => {
      const extract = `${posix.dirname(path)}/${EXTRACT_NAME}`;
      if (extracts.has(extract) && (path !== extract || citedFolders.has(dirname(join(raw, path)))))
        return true;
      return cited.has(join(raw, path)) || disposed.has(path) || disposed.has(`.raw/${path}`);
    };
    return texts.filter((path) => !isAccountedFor(path)).sort();
  }
}

export function summaryOf(articles: readonly EvidenceArticle[]): KnowledgeEvidenceSummary {
  const references = articles.flatMap((article) => article.references);
  return {
    suspectCount: articles.reduce((sum, { suspects }) => sum + suspects.length, 0),
    errorCount: references.filter(isMissing).length,
    unresolvedPages: articles.filter((article) => article.references.some(isMissing)).map(({ path }) => path),
    unverifiableSourceCount: references.filter(({ kind }) => kind === "external" || kind === "unverifiable")
      .length,
  };
}

async function compare(comparisons: Comparison[]): Promise<EvidenceCandidate[][]> {
  if (comparisons.length === 0) return [];
  return runAside(new URL("./compareAside.ts", import.meta.url), comparisons, { limit: LIMIT });
}

/**
 * A text that changes whenever the source does. For a document such as a PDF, the file with its extracted text counts
 * too, which lies beside it.
 */
async function signatureOfSource(file: string): Promise<string> {
  const stats = await Promise.all([file, join(dirname(file), EXTRACT_NAME)].map(statOf));
  return stats.map((each) => each && fileSignature(each)).join();
}

function noMaterialPaths(log: string): Set<string> {
  const paths = new Set<string>();
  for (const { line, isFenced } of markFences(log)) {
    const path = /^##\s*\[[^\]]*\]\s*ingest \| no material:(.*)$/i.exec(line)?.[1];
    if (path && !isFenced) paths.add(path.trim().replace(/^[`"'<]+|[`"'>]+$/g, ""));
  }
  return paths;
}
