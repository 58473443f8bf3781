import { open } from "node:fs/promises";
import {
  isListedSystemFile,
  type KnowledgeDocumentPreview,
  type KnowledgeGraph,
  type KnowledgeLintReport,
  type KnowledgeSearchHit,
  type KnowledgeTreeListing,
  SCHEMA,
} from "../../shared/knowledge/records.ts";
import type { WikiLintIssue } from "../../shared/knowledge/wiki.ts";
import { readRange } from "../files/readRange.ts";
import { isValidName, unlessMissing } from "./common/files.ts";
import { quotedSources, withoutMarkdownEnding } from "./common/markdown.ts";
import { buildFolderTree, oneLinkForEachPair, statsOf } from "./common/pageOverviews.ts";
import { withSlashes } from "./common/text.ts";
import { summarizeVaultEvidence } from "./evidence/summarizeVaultEvidence.ts";
import { DEAD_LINK } from "./vault/lintVault.ts";
import { displayTitle } from "./vault/pageFormat.ts";
import type { WikiVault } from "./vault/WikiVault.ts";
import { linkTargetsOf } from "./vault/wikiLinks.ts";

const PREVIEW_BYTES = 512 * 1024;

/** The vault in the terms of the knowledge page: a tree of documents, a graph, a report on its health. */
export class WikiCompatibilityAdapter {
  readonly #vault: WikiVault;

  constructor(vault: WikiVault) {
    this.#vault = vault;
  }

  /** What other programs have changed is listed, and from then on found. */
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

  /** Any file of the page tree, be it a valid page or not. */
  async read(requested: string): Promise<KnowledgeDocumentPreview> {
    const path = withSlashes(requested);
    const file = await unlessMissing(open(this.#vault.layout.resolveWikiPath(path)));
    if (!file) throw new Error(`Wiki 页面不存在：${path}`);
    try {
      const { size } = await file.stat();
      const truncated = size > PREVIEW_BYTES;
      const bytes = await readRange(file, 0, Math.min(size, PREVIEW_BYTES));
      // As a stream, a character that the limit cuts in two is held back.
      const text = new TextDecoder().decode(bytes, { stream: truncated });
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
    const found = (...checks: WikiLintIssue["check"][]) =>
      issues.filter(({ check }) => checks.includes(check));
    return {
      generatedAt,
      pageCount: pagesScanned,
      linkCount: (await this.graph()).links.length,
      orphanPages: found("orphan").map(({ page }) => page),
      brokenLinks: found("dead-link").map(({ page, detail }) => ({
        page,
        target: detail.slice(DEAD_LINK.length),
      })),
      pagesWithoutSources: found("source").map(({ page }) => page),
      pendingPaths: await this.#pendingPaths(),
      indexIssues: found("index", "frontmatter", "queue").map(({ page, detail }) => `${page}: ${detail}`),
      evidence: await summarizeVaultEvidence(this.#vault.layout, await this.#vault.pages()),
    };
  }

  async search(query: string, maxResults = 20): Promise<KnowledgeSearchHit[]> {
    return (await this.#vault.query(query, maxResults)).map(({ path, title, summary, snippets, score }) => ({
      path,
      title,
      summary,
      snippet: snippets.join(" … "),
      score,
      sources: [],
    }));
  }

  async createCategory(path: string): Promise<void> {
    const [name, ...deeper] = segmentsOf(path);
    if (name === undefined || deeper.length > 0) throw new Error(`Wiki 分类只能是一级目录：${path}`);
    // A folder made by hand under a name that no category may have must not stand in the way of the new one.
    const others = (await this.#vault.categoryFolders()).filter((folder) => isValidName(folder));
    await this.#vault.scaffold([name, ...others]);
  }

  /** A page that is there already is updated. */
  async createDocument(path: string, content = ""): Promise<{ path: string }> {
    const [type, title, ...deeper] = segmentsOf(withoutMarkdownEnding(path));
    if (type === undefined || title === undefined) throw new Error("Wiki 页面必须位于分类目录下");
    if (deeper.length > 0) throw new Error(`Wiki 页面只支持「分类/标题」两层路径：${path}`);
    const { page } = await this.#vault.writePage({
      type,
      title,
      content: content.trim() ? content : `# ${title}\n`,
      sources: sourcesIn(content) ?? ["conversation"],
    });
    return { path: page.path };
  }

  async saveDocument(path: string, content: string): Promise<void> {
    const { title, type, summary, status, tags, related, sources } = await this.#vault.read(path);
    const kept = { title, type, summary, status, tags, related };
    await this.#vault.writePage({ ...kept, content, sources: sourcesIn(content) ?? sources });
  }

  async #pendingPaths(): Promise<string[]> {
    return (await this.#vault.queue.list("queued")).map(({ evidence }) => evidence);
  }
}

function segmentsOf(path: string): string[] {
  return withSlashes(path).split("/").filter(Boolean);
}

function sourcesIn(content: string): string[] | undefined {
  const sources = quotedSources(content);
  return sources.length > 0 ? sources : undefined;
}
