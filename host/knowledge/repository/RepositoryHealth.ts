/*
 * Turns the repository's pages into a graph of pages and links, a lint report, and an evidence
 * report on what the pages cite. Graph and lint both work on pages whose wiki links have first
 * been rewritten as Markdown links, so the same kind of link parsing serves both. Lint starts with
 * the evidence check, then adds the link survey, the index comparison and the pending list. The
 * evidence report is kept between calls beside a fingerprint of the files, and is reused while
 * that fingerprint stays equal.
 */
import { join } from "node:path";
import {
  markdownPageLinks,
  pathsByTitle,
  resolveKnowledgeLink,
  surveyPageLinks,
  withWikiLinks,
} from "../../../shared/knowledge/pageLinks.ts";
import {
  CATEGORY_INDEX,
  type KnowledgeGraph,
  type KnowledgeLintReport,
  ROOT_INDEX,
} from "../../../shared/knowledge/records.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { fileSignature, readTextIfThere, sha256, statOf, walkVisibleFiles } from "../common/files.ts";
import { oneLinkForEachPair } from "../common/pageOverviews.ts";
import {
  checkEvidence,
  type EvidenceReport,
  RAW_DIRECTORY,
  SOURCE_ENDINGS,
} from "../evidence/checkEvidence.ts";
import type { KnowledgeRepository } from "./KnowledgeRepository.ts";
import type { RepositoryPage } from "./pageMetadata.ts";

/** How the pages hang together, and whether they say what their sources say. It only reads. */
export class RepositoryHealth {
  readonly #repository: KnowledgeRepository;
  /**
   * The last finished evidence report with the fingerprint it was made under; undefined until a
   * first check has succeeded.
   */
  #checked: { fingerprint: string; report: EvidenceReport } | undefined;

  constructor(repository: KnowledgeRepository) {
    this.#repository = repository;
  }

  async buildGraph(): Promise<KnowledgeGraph> {
    await this.#repository.initialize();
    const pages = await this.#linkedPages();
    const paths = new Set(pages.map(({ path }) => path));
    const links = pages.flatMap(({ path: source, content }) =>
      markdownPageLinks(source, content).map(({ path: target }) => ({ source, target })),
    );
    // The first folder is the category: `notes/2024/plan.md` gives `notes`, and `plan.md` without
    // a folder gives `root`.
    const categoryOf = (path: string) => (path.includes("/") ? path.slice(0, path.indexOf("/")) : "root");
    // Links whose target is no page are dropped, because both ends of a link must be ids among the
    // nodes.
    return {
      nodes: pages.map(({ path, title }) => ({ id: path, label: title, category: categoryOf(path) })),
      links: oneLinkForEachPair(links.filter(({ target }) => paths.has(target))),
    };
  }

  async lint(): Promise<KnowledgeLintReport> {
    const repository = this.#repository;
    // This has to come first, since it also initializes the repository before the pages are read
    // below.
    const { articles, suspectCount, errorCount, unverifiableSourceCount } = await this.checkEvidence();
    const pages = await this.#linkedPages();
    // A raw text is no page, but a link to it is just how a page is asked to cite it.
    const { linkCount, orphanPages, brokenLinks } = surveyPageLinks(pages, new Set(await this.#rawTexts()));
    // They are leaves for other pages to cite.
    const sourcePages = new Set(pages.filter(({ isSource }) => isSource).map(({ path }) => path));
    const indexed = await this.#indexedPaths(pages);
    // One unresolvable reference is enough to list an article, and it is listed once however many
    // it has.
    const unresolvedPages = articles
      .filter(({ references }) => references.some(({ kind }) => kind === "unresolvable"))
      .map(({ path }) => path);
    return {
      generatedAt: new Date().toISOString(),
      pageCount: pages.length,
      linkCount,
      orphanPages: orphanPages.filter((path) => !sourcePages.has(path)),
      brokenLinks,
      pagesWithoutSources: pages.filter(({ sources }) => sources.length === 0).map(({ path }) => path),
      pendingPaths: await repository.readPending(),
      indexIssues: pages.flatMap(({ path }) => (indexed.has(path) ? [] : `目录缺少页面：${path}`)),
      evidence: { suspectCount, errorCount, unresolvedPages, unverifiableSourceCount },
    };
  }

  /** The check reads every page and source; it runs again only when one of those files has changed. */
  async checkEvidence(): Promise<EvidenceReport> {
    await this.#repository.initialize();
    // Taken before the check runs, so a file that changes during the check gives another
    // fingerprint at the next call and the check runs again.
    const fingerprint = await this.#evidenceFingerprint();
    if (this.#checked?.fingerprint !== fingerprint) {
      // The assignment waits for the report; if the check throws, the earlier pair stays as it
      // was.
      this.#checked = { fingerprint, report: await checkEvidence(this.#repository.root) };
    }
    return this.#checked.report;
  }

  /** With the wiki's own links as those that Markdown knows. */
  async #linkedPages(): Promise<RepositoryPage[]> {
    const pages = await this.#repository.readPages();
    const paths = pathsByTitle(pages);
    // Each page is copied, so the objects that `readPages` handed out keep their own content.
    return pages.map((page) => ({ ...page, content: withWikiLinks(page.content, page.path, paths) }));
  }

  /** The wiki's table of contents names the latest pages, and the index of each category all of its own. */
  async #indexedPaths(pages: readonly RepositoryPage[]): Promise<Set<string>> {
    // A page at the root has no match and adds nothing. `a/b/c.md` adds just `a`, so no index is
    // looked for in `a/b`.
    const categories = new Set(pages.flatMap(({ path }) => /^[^/]+(?=\/)/.exec(path) ?? []));
    const indexed = new Set<string>();
    for (const index of [ROOT_INDEX, ...[...categories].map((category) => `${category}/${CATEGORY_INDEX}`)]) {
      // A missing index counts as empty, so its pages become index issues unless another index
      // links to them.
      const text = (await readTextIfThere(join(this.#repository.root, index))) ?? "";
      // The pattern stops at parentheses and line breaks, so a target holding parentheses has to
      // be percent-encoded; it is decoded before being resolved from the index that holds it.
      for (const [, target = ""] of text.matchAll(/\]\(([^()\n]*)\)/g)) {
        indexed.add(resolveKnowledgeLink(index, percentDecoded(target)));
      }
    }
    return indexed;
  }

  async #rawTexts(): Promise<string[]> {
    const paths = await walkVisibleFiles(
      join(this.#repository.root, RAW_DIRECTORY),
      SOURCE_ENDINGS,
      () => {},
    );
    // The walk gives paths below the raw folder. The prefix makes them relative to the root, as
    // the link survey and the `join` in the fingerprint need them.
    return paths.map((path) => `${RAW_DIRECTORY}/${path}`);
  }

  async #evidenceFingerprint(): Promise<string> {
    const { root } = this.#repository;
    const lines: string[] = [];
    for (const path of [...(await walkVisibleFiles(root, [".md"])), ...(await this.#rawTexts())]) {
      const stats = await statOf(join(root, path));
      // A file that vanished between walk and stat is left out, which changes the fingerprint as a
      // deletion would. A NUL cannot occur in a path, so it marks clearly where the path ends.
      if (stats) lines.push(`${path}\0${fileSignature(stats)}`);
    }
    return sha256(lines.join("\n"));
  }
}
