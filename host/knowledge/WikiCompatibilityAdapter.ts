import { open } from "node:fs/promises";
import { encodingOf } from "../../runtime/tools/textFiles.ts";
import { Failure } from "../../shared/failures/Failure.ts";
import { baseName } from "../../shared/fileNames.ts";
import {
  isEvidenceCategory,
  isListedSystemFile,
  type KnowledgeDocumentPreview,
  type KnowledgeGraph,
  type KnowledgeLintReport,
  type KnowledgeSearchHit,
  type KnowledgeTreeListing,
  SCHEMA,
} from "../../shared/knowledge/records.ts";
import type { WikiCapture, WikiLintIssue } from "../../shared/knowledge/wiki.ts";
import { readRange } from "../files/readRange.ts";
import { isInside } from "../storage/isInside.ts";
import { hasEnding, isValidName, readTextIfThere, unlessMissing } from "./common/files.ts";
import { isMarkdownFile, quotedSources, withoutMarkdownEnding } from "./common/markdown.ts";
import { buildFolderTree, oneLinkForEachPair, statsOf } from "./common/pageOverviews.ts";
import { withSlashes } from "./common/text.ts";
import { type EvidenceCheck, summaryOf } from "./evidence/EvidenceCheck.ts";
import { formatEvidenceReport } from "./evidence/formatEvidenceReport.ts";
import { ownFields } from "./vault/pageComposition.ts";
import { displayTitle } from "./vault/pageFormat.ts";
import { SOURCE_ENDINGS } from "./vault/SourceFinder.ts";
import { pageMissing, type WikiVault, type WikiWriteResult, type WikiWriteRules } from "./vault/WikiVault.ts";
import { linkTargetsOf } from "./vault/wikiLinks.ts";

const PREVIEW_BYTES = 512 * 1024;

/**
 * Gives the knowledge page and the `knowledge_` tools what they need of the vault: a tree of documents, a graph of
 * their links, and a report on problems.
 */
export class WikiCompatibilityAdapter {
  readonly #vault: WikiVault;
  readonly #evidence: EvidenceCheck;

  constructor(vault: WikiVault, evidence: EvidenceCheck) {
    this.#vault = vault;
    this.#evidence = evidence;
  }

  /** Scans the disk, so that files which other programs have changed are listed correctly. */
  async list(): Promise<KnowledgeTreeListing> {
    const { files, failures } = await this.#vault.scanPages();
    if (failures.length > 0) throw failures[0];
    const listed = files.filter(({ path }) => path.toLowerCase() !== SCHEMA);
    const root = buildFolderTree(listed);
    return {
      rootPath: this.#vault.layout.root,
      rootFiles: root.files,
      tree: root.children,
      stats: statsOf(listed.filter(({ path }) => !isListedSystemFile(path))),
      pendingPaths: await this.#pendingPaths(),
    };
  }

  /**
   * Reads the beginning of a file for the preview. It may be any file among the pages, even if it is no valid page, or
   * any text in `.raw/`.
   */
  async read(requested: string): Promise<KnowledgeDocumentPreview> {
    const path = withSlashes(requested);
    const file = await unlessMissing(open(this.#fileAt(path)));
    if (!file) throw pageMissing(path);
    try {
      const { size } = await file.stat();
      const truncated = size > PREVIEW_BYTES;
      const bytes = await readRange(file, 0, Math.min(size, PREVIEW_BYTES));
      // With `stream`, the decoder leaves out a last character that the size limit has cut in two.
      const text = new TextDecoder(encodingOf(bytes)).decode(bytes, { stream: truncated });
      const note = `\n\n> 预览已截断：文件共 ${size} 字节。请在知识库文件夹中打开原文件查看完整内容。\n`;
      return {
        path,
        title: displayTitle(path, text),
        content: truncated ? text + note : text,
        truncated,
        size,
      };
    } finally {
      await file.close();
    }
  }

  /**
   * Returns the whole text of a page, of a text in `.raw/`, or of a finding from a chat that is not worked into the
   * pages yet.
   */
  async readWhole(requested: string): Promise<{ path: string; content: string; title: string }> {
    const { queue } = this.#vault;
    const finding = (await queue.list("queued")).find(({ id }) => id === requested);
    if (finding) return { path: requested, content: finding.body, title: finding.title };
    const path = isMarkdownFile(requested) || isRawText(requested) ? requested : `${requested}.md`;
    const content = await readTextIfThere(this.#fileAt(path));
    if (content === undefined) throw pageMissing(path);
    return { path, content, title: displayTitle(path, content) };
  }

  async graph(): Promise<KnowledgeGraph> {
    const pages = await this.#vault.pages();
    const pathsByTitle = new Map(pages.map(({ title, path }) => [title, path]));
    const links = pages.flatMap((page) =>
      linkTargetsOf(page).flatMap((title) => {
        const target = pathsByTitle.get(title);
        return target === undefined ? [] : { source: page.path, target };
      }),
    );
    return {
      nodes: pages.map(({ path, title, type }) => ({ id: path, label: title, category: type })),
      links: oneLinkForEachPair(links),
    };
  }

  async lint(): Promise<KnowledgeLintReport> {
    const { generatedAt, pagesScanned, issues } = await this.#vault.lint();
    const pending = await this.#vault.queue.list("queued");
    const found = (...checks: WikiLintIssue["check"][]) =>
      issues.filter(({ check }) => checks.includes(check));
    const problems = found("index", "frontmatter", "queue");
    return {
      generatedAt,
      pageCount: pagesScanned,
      linkCount: (await this.graph()).links.length,
      orphanPages: found("orphan").map(({ page }) => page),
      brokenLinks: found("dead-link").map(({ page, target = "" }) => ({ page, target })),
      pagesWithoutSources: found("source").map(({ page }) => page),
      pendingPaths: pending.map(({ evidence }) => evidence),
      pendingNames: pending.map(nameOfMaterial),
      indexIssues: problems.map(({ page, detail }) => `${page}: ${detail}`),
      indexProblems: problems.map(({ page, detail, code, values }) => ({
        page,
        message: detail,
        code,
        values,
      })),
      evidence: summaryOf(await this.#evidence.check(await this.#vault.pages())),
    };
  }

  async describeEvidence(): Promise<string> {
    const { pages } = await this.#vault.scanPages();
    const articles = await this.#evidence.check(pages);
    return formatEvidenceReport(articles, await this.#evidence.unreferencedSources(pages, articles));
  }

  async search(query: string, maxResults = 20): Promise<KnowledgeSearchHit[]> {
    const hits = await this.#vault.query(query, maxResults);
    const sources = new Map((await this.#vault.pages()).map((page) => [page.path, page.sources]));
    return hits.map(({ path, title, summary, updated, snippets, score }) => ({
      path,
      title,
      summary,
      updated,
      snippet: snippets.join(" … "),
      score,
      sources: sources.get(path) ?? [],
    }));
  }

  async createCategory(path: string): Promise<void> {
    const [name, ...deeper] = segmentsOf(path);
    if (name === undefined || deeper.length > 0) throw new Failure("knowledge.nestedCategory", { path });
    if (isEvidenceCategory(name)) throw new Failure("knowledge.reservedCategory");
    // `scaffold` refuses names that no category may have. If somebody has made a folder with such a name by hand, the
    // new category must be created all the same.
    const others = (await this.#vault.categoryFolders()).filter((folder) => isValidName(folder));
    await this.#vault.scaffold([name, ...others]);
  }

  /**
   * Creates a page at this path, or updates the one that is there. An updated page takes its sources from the new text,
   * and its other fields from the front matter that this text may have.
   */
  async writeDocument(
    path: string,
    text = "",
    checkReplaced?: WikiWriteRules["checkReplaced"],
  ): Promise<WikiWriteResult> {
    const segments = segmentsOf(withoutMarkdownEnding(path));
    const file = `${segments.join("/")}.md`;
    // Only the user makes subfolders in a category. A page that lies in one can be updated, but no new page is created
    // there.
    const isThere = segments.length > 2 && (await this.#vault.pages()).some((page) => page.path === file);
    const [type, title, ...deeper] = isThere ? [segments[0], segments.at(-1)] : segments;
    if (type === undefined || title === undefined) throw new Error("Wiki 页面必须位于分类目录下");
    if (deeper.length > 0) throw new Error(`Wiki 页面只支持「分类/标题」两层路径：${path}`);
    const { body, ...own } = ownFields(path, text);
    const content = body.trim() ? body : `# ${title}\n`;
    const sources = sourcesIn(body) ?? own.sources ?? ["conversation"];
    const rules = { replacesPlainText: true, checkReplaced, at: isThere ? file : undefined };
    return this.#vault.writePage({ ...own, type, title, content, sources }, rules);
  }

  async createDocument(path: string, content?: string): Promise<{ path: string }> {
    return { path: (await this.writeDocument(path, content)).page.path };
  }

  async saveDocument(path: string, content: string): Promise<void> {
    const page = await this.#vault.read(path);
    const { title, type, summary, status, tags, related } = page;
    const sources = sourcesIn(content) ?? page.sources;
    await this.#vault.writePage(
      { title, type, summary, status, tags, related, content, sources },
      { at: page.path },
    );
  }

  #fileAt(path: string): string {
    const { layout } = this.#vault;
    const file = layout.absolute(path);
    return isRawText(path) && isInside(layout.raw, file) ? file : layout.resolveWikiPath(path);
  }

  async #pendingPaths(): Promise<string[]> {
    return (await this.#vault.queue.list("queued")).map(({ evidence }) => evidence);
  }
}

/**
 * The name by which the user knows the material: the file name of an imported document, or the title of a finding from
 * a chat.
 */
function nameOfMaterial({ title, captureKind, evidence, attachments }: WikiCapture): string {
  return captureKind === "chat-only" ? title : baseName(attachments[0] ?? evidence);
}

function isRawText(path: string): boolean {
  return path.startsWith(".raw/") && hasEnding(path, SOURCE_ENDINGS);
}

function segmentsOf(path: string): string[] {
  return withSlashes(path).split("/").filter(Boolean);
}

function sourcesIn(content: string): string[] | undefined {
  const sources = quotedSources(content);
  return sources.length > 0 ? sources : undefined;
}
