import { appendFile, mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import {
  ACTIVITY_LOG,
  isSystemFile,
  type KnowledgeTreeListing,
  ROOT_INDEX,
} from "../../../shared/knowledge/records.ts";
import { textsIn } from "../../../shared/looseValues.ts";
import { Signal } from "../../../shared/Signal.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import {
  createUnlessThere,
  exists,
  isHidden,
  isValidName,
  readTextIfThere,
  walkFiles,
  walkVisibleFiles,
} from "../common/files.ts";
import { isMarkdownFile, quotedSources, withoutMarkdownEnding } from "../common/markdown.ts";
import { buildFolderTree, statsOf } from "../common/pageOverviews.ts";
import { calendarDate, collapseWhiteSpace, distinct, withSlashes } from "../common/text.ts";
import { composePage } from "../vault/pageComposition.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";
import { BOOKKEEPING_LOCK, VAULT_LOCK, type WikiFileLock } from "../vault/WikiFileLock.ts";
import type { WikiVault } from "../vault/WikiVault.ts";
import { describePage, type RepositoryPage } from "./pageMetadata.ts";
import { CONTENTS_HEADING, tableOfContents } from "./tableOfContents.ts";

export interface ResolvedPath {
  path: string;
  absolute: string;
}

/**
 * The older form of the knowledge base: plain Markdown pages in folders of any depth, a list of sources that wait
 * to be worked into them, a table of contents and a log. It shares its root, index and log with the vault.
 */
export class KnowledgeRepository {
  readonly root: string;
  /** After every change of the pages. */
  readonly changed = new Signal<void>();
  readonly #vault: WikiVault;
  readonly #lock: WikiFileLock;
  readonly #writes = new SerialQueue();
  readonly #pendingList: string;
  #initialized: Promise<void> | undefined;

  constructor(vault: WikiVault) {
    this.root = vault.layout.root;
    this.#vault = vault;
    this.#lock = vault.lock;
    this.#pendingList = vault.layout.legacyPendingList;
  }

  initialize(): Promise<void> {
    this.#initialized ??= (async () => {
      await mkdir(this.root, { recursive: true });
      await createUnlessThere(join(this.root, ROOT_INDEX), `${CONTENTS_HEADING}\n`);
      await createUnlessThere(join(this.root, ACTIVITY_LOG), "# 知识库记录\n");
      await this.rebuildIndex();
    })().catch((error) => {
      this.#initialized = undefined;
      throw error;
    });
    return this.#initialized;
  }

  /** Runs a change when the earlier ones are done. */
  async mutate<Result>(task: () => Promise<Result>): Promise<Result> {
    await this.initialize();
    return this.#writes.run(task);
  }

  /** Also paths into the raw layer pass, which is read by the same rule. */
  resolveRelative(requested: string): ResolvedPath {
    const path = withoutOuterSlashes(withSlashes(requested.trim()));
    if (path === "") throw new Error("路径不能为空");
    if (!path.split("/").every((segment) => isValidName(segment))) throw new Error("路径不合法");
    return { path, absolute: join(this.root, path) };
  }

  /** A folder for pages: none of those that the vault keeps for itself. */
  resolveCategory(requested: string): ResolvedPath {
    const category = this.resolveRelative(requested);
    if (isSystemPath(category.path)) throw new Error("系统目录和系统文档不能直接创建");
    return category;
  }

  async readPages(): Promise<(RepositoryPage & { modified: Date; size: number })[]> {
    const pages = [];
    for (const path of await walkVisibleFiles(this.root, [".md"])) {
      if (isSystemFile(path)) continue;
      const file = join(this.root, path);
      // The vault may rename a page at this very moment.
      const [content, stats] = await Promise.all([readTextIfThere(file), stat(file).catch(() => undefined)]);
      if (content === undefined || !stats) continue;
      pages.push({ ...describePage(path, content), modified: stats.mtime, size: stats.size });
    }
    return pages;
  }

  async listTree(): Promise<KnowledgeTreeListing> {
    await this.initialize();
    const pages = await this.readPages();
    const folders: string[] = [];
    await walkFiles(this.root, {
      enters: (name) => !isHidden(name),
      takes: () => false,
      onFolder: (path) => folders.push(path),
    });
    const { files, children } = buildFolderTree(pages, folders);
    const systemFiles = [ROOT_INDEX, ACTIVITY_LOG].map(async (name) => ({
      name,
      title: name,
      size: (await stat(join(this.root, name))).size,
    }));
    return {
      rootPath: this.root,
      rootFiles: [...(await Promise.all(systemFiles)), ...files],
      tree: children,
      stats: statsOf(pages),
      pendingPaths: await this.readPending(),
    };
  }

  /** A page, or a text of the raw layer. */
  async readDocument(requested: string): Promise<{ path: string; content: string; title: string }> {
    await this.initialize();
    const document = this.#resolveDocument(requested);
    if (isInternal(document.path.replace(/^\.raw\//i, ""))) throw new Error("路径不合法");
    const { path, content, title } = await readExisting(document);
    return { path, content, title };
  }

  createCategory(requested: string): Promise<void> {
    return this.mutate(async () => {
      const { path, absolute } = this.resolveCategory(requested);
      await mkdir(absolute);
      await this.appendLog("create-category", [path]);
    });
  }

  createDocument(requested: string, content = ""): Promise<{ path: string }> {
    return this.mutate(async () => {
      const { path, absolute } = this.#resolveDocument(requested);
      if (isSystemPath(path)) throw new Error("系统目录和系统文档不能直接创建");
      await mkdir(dirname(absolute), { recursive: true });
      const text = content.trim() || `# ${titleOf(path)}\n`;
      await writeFile(absolute, await this.#asStored(path, text), { flag: "wx" });
      await this.record("create-document", [path]);
      return { path };
    });
  }

  saveDocument(requested: string, content: string): Promise<void> {
    return this.mutate(async () => {
      const document = this.#resolveDocument(requested);
      await this.#lock.run(VAULT_LOCK, async () => {
        const before = await readExisting(document);
        if (isSystemPath(document.path)) throw new Error("系统目录和系统文档不能直接修改");
        if (before.isSource) throw new Error("来源页面对应不可变原始资料，不能直接修改");
        const text = keepingFrontmatter(before.content, content);
        await replaceFile(document.absolute, await this.#asStored(document.path, text));
      });
      await this.record("update-document", [document.path]);
    });
  }

  /** The first failure ends it; what was deleted before stays deleted. */
  deleteDocuments(paths: readonly string[]): Promise<number> {
    return this.mutate(async () => {
      for (const document of paths.map((path) => this.#resolveDocument(path))) {
        const { isSource } = await readExisting(document);
        if (isSystemPath(document.path)) throw new Error("系统文档不能删除");
        if (isSource) throw new Error("来源页面对应不可变原始资料，不能直接删除");
        await rm(document.absolute);
      }
      await this.removePending(paths);
      await this.record("delete-documents", [paths.join(", ")]);
      return paths.length;
    });
  }

  /** For whoever has changed files himself. */
  refreshAfterExternalMutation(action: string, path: string): Promise<void> {
    return this.mutate(() => this.record(action, [path]));
  }

  /** Notes a change of the pages in the log and the table of contents. */
  async record(action: string, details: readonly string[]): Promise<void> {
    await this.appendLog(action, details);
    await this.rebuildIndex();
  }

  appendLog(action: string, details: readonly string[]): Promise<void> {
    const lines = details.map(collapseWhiteSpace).flatMap((detail) => (detail ? `- ${detail}\n` : []));
    const entry = `\n## [${calendarDate()}] ${collapseWhiteSpace(action)}\n\n${lines.join("")}`;
    return this.#lock.run(BOOKKEEPING_LOCK, () => appendFile(join(this.root, ACTIVITY_LOG), entry));
  }

  /** Once the pages are the wiki's, the indexes are too. */
  async rebuildIndex(): Promise<void> {
    this.changed.emit();
    if (await this.#isConverted()) return this.#vault.tidy();
    return this.#lock.run(BOOKKEEPING_LOCK, async () => {
      const log = (await readTextIfThere(join(this.root, ACTIVITY_LOG))) ?? "";
      await replaceFile(join(this.root, ROOT_INDEX), tableOfContents(await this.readPages(), log));
    });
  }

  /** A list that cannot be read counts as empty. */
  async readPending(): Promise<string[]> {
    return textsIn(await readJsonFile(this.#pendingList).catch(() => undefined));
  }

  async addPending(paths: readonly string[]): Promise<void> {
    await this.#writePending(distinct([...(await this.readPending()), ...paths]));
  }

  async removePending(paths: readonly string[]): Promise<void> {
    await this.#writePending((await this.readPending()).filter((path) => !paths.includes(path)));
  }

  /** A plain page waits for the conversion; once that is over, nobody would take it into the wiki. */
  async #asStored(path: string, text: string): Promise<string> {
    return (await this.#isConverted()) ? withFrontmatter(path, text) : text;
  }

  #isConverted(): Promise<boolean> {
    return exists(this.#vault.layout.migrationMarker);
  }

  #writePending(paths: string[]): Promise<void> {
    return new AtomicJsonFileWriter(this.#pendingList).write(paths);
  }

  #resolveDocument(requested: string): ResolvedPath {
    const { path } = this.resolveRelative(requested);
    return this.resolveRelative(isMarkdownFile(path) ? path : `${path}.md`);
  }
}

export function withoutOuterSlashes(path: string): string {
  return path.replace(/^\/+/, "").replace(/(?<!\/)\/+$/, "");
}

function isInternal(path: string): boolean {
  return path.split("/").some(isHidden);
}

function isSystemPath(path: string): boolean {
  return isInternal(path) || isSystemFile(path);
}

async function readExisting({ path, absolute }: ResolvedPath): Promise<RepositoryPage> {
  if (!(await stat(absolute)).isFile()) throw new Error("文档不存在");
  return describePage(path, await readFile(absolute, "utf8"));
}

function titleOf(path: string): string {
  return withoutMarkdownEnding(basename(path));
}

/** As the vault writes a page. One outside every category cannot be one, and front matter of its own stays. */
function withFrontmatter(path: string, content: string): string {
  const [type, ...rest] = path.split("/");
  if (!type || rest.length === 0 || splitFrontmatter(content)) return content;
  const sources = quotedSources(content);
  const named = sources.length > 0 ? sources : ["conversation"];
  return composePage({ type, title: titleOf(path), content, sources: named }, undefined);
}

/** Without its front matter a page of the vault would leave the wiki. */
function keepingFrontmatter(before: string, content: string): string {
  const old = splitFrontmatter(before);
  if (!old || splitFrontmatter(content)) return content;
  const fields = old.yaml.replace(/^updated:.*/m, `updated: ${new Date().toISOString()}`);
  return `---\n${fields}---\n\n${content}`;
}
