/*
 * Brings material into the repository by two routes. A document is kept as a raw file and gets a
 * source page with its extracted text; a text handed over directly is kept as a raw Markdown file
 * without a page. Both routes first look for the same content, report a duplicate instead of
 * storing it again, and put what is new on the pending list, from which `markProcessed` takes it
 * off. Importing from a path reads the files and then goes through the document import. Changes
 * run inside the repository's `mutate`, and a manifest in the root remembers imported documents by
 * digest.
 */
import { mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, join, parse } from "node:path";
import { baseName } from "../../../shared/fileNames.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { encodeLinkTarget } from "../../../shared/knowledge/pageLinks.ts";
import type { KnowledgeImportResult } from "../../../shared/knowledge/records.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { freeName, relativePath, sha256, statOf, walkVisibleFiles } from "../common/files.ts";
import {
  checkFileCount,
  collectImportFiles,
  DEFAULT_IMPORT_CATEGORY,
  MAX_FILE_BYTES,
  MAX_FILES,
  MAX_TOTAL_BYTES,
  TOO_MANY_FILES,
} from "../common/importFiles.ts";
import { calendarDate, collapseWhiteSpace } from "../common/text.ts";
import { RAW_DIRECTORY } from "../evidence/checkEvidence.ts";
import { sourceBody } from "../evidence/parseDocument.ts";
import { extractText, supportsExtraction } from "../extraction/extractText.ts";
import { DISPOSITION_LABELS, type Disposition } from "./dispositions.ts";
import { type KnowledgeRepository, type ResolvedPath, withoutOuterSlashes } from "./KnowledgeRepository.ts";
import { proseSummary } from "./pageMetadata.ts";

const FILE_TOO_LARGE = "单个文件不能超过 10MB";
/**
 * Caps the page paths in the log entry of one import; the line of counts still covers the whole
 * batch.
 */
const LOGGED_PAGES = 40;
/**
 * Gives both the record type and the check on reading the manifest, so after adding a field here,
 * older entries without it no longer pass.
 */
const RECORD_FIELDS = ["id", "digest", "filename", "rawPath", "pagePath", "importedAt"] as const;

type KnowledgeSourceRecord = Record<(typeof RECORD_FIELDS)[number], string>;

interface SourceDocument {
  filename: string;
  bytes: Buffer;
}

export interface SourceText {
  title: string;
  content: string;
  sourceUrl?: string;
  /** Counts only as YYYY-MM-DD. */
  publishedAt?: string;
  category?: string;
}

/** How material enters the older repository's raw layer and pending list, and how the agent closes it out. */
export class RepositoryIntake {
  readonly #repository: KnowledgeRepository;
  readonly #manifestPath: string;

  constructor(repository: KnowledgeRepository) {
    this.#repository = repository;
    this.#manifestPath = join(repository.root, ".sources.json");
  }

  /** Keeps each document unchanged, and its text as a source page of the category. */
  async importDocuments(
    categoryPath: string,
    documents: readonly SourceDocument[],
  ): Promise<KnowledgeImportResult> {
    // Limits on the batch are checked before `mutate`, so breaking one throws with nothing stored.
    // A fault in a single document only lands in `failed`, and the others go on.
    checkFileCount(documents);
    if (documents.reduce((sum, { bytes }) => sum + bytes.length, 0) > MAX_TOTAL_BYTES) {
      throw new Error("文件总大小不能超过 200MB");
    }
    const repository = this.#repository;
    return repository.mutate(async () => {
      const category = repository.resolveCategory(categoryPath);
      const folder = await statOf(category.absolute);
      if (!folder) throw new Error("请选择已经存在的知识库目录");
      if (!folder.isDirectory()) throw new Error("导入位置必须是知识库目录");
      const records = await this.#readSourceManifest();
      // Duplicates are found by bytes through the records and by text through this map. Both grow
      // inside the loop, so a file given twice in one batch is stored once and its second copy is
      // reported as a duplicate.
      const pagesByText = await this.#documentDigests();
      const { imported, duplicates, failed }: KnowledgeImportResult = {
        imported: [],
        duplicates: [],
        failed: [],
      };
      for (const document of documents) {
        const { filename, bytes } = document;
        try {
          if (bytes.length > MAX_FILE_BYTES) throw new Error(FILE_TOO_LARGE);
          if (!supportsExtraction(filename)) throw new Error("暂不支持这个文件格式");
          const digest = sha256(bytes);
          const sameBytes = records.find((record) => record.digest === digest)?.pagePath;
          // Bytes that are already known skip the extraction, since the record names the page.
          const text = sameBytes ? "" : await extractText(filename, bytes);
          // Different bytes can still carry the same text, as when one document was saved in two
          // formats; that is a duplicate too.
          const existingPath = sameBytes ?? pagesByText.get(normalizedDigest(text));
          if (existingPath) {
            duplicates.push({ filename, existingPath });
            continue;
          }
          const record = await this.#storeDocument(category, document, digest, text);
          records.push(record);
          pagesByText.set(normalizedDigest(text), record.pagePath);
          imported.push({ path: record.pagePath, title: titleOfFile(filename) });
        } catch (error) {
          failed.push({ filename, message: messageOf(error) || "导入失败" });
        }
      }
      const paths = imported.map(({ path }) => path);
      // Writes the full list, older records and new ones together, once for the batch.
      await new AtomicJsonFileWriter(this.#manifestPath, { trailingNewline: true }).write(records);
      await repository.addPending(paths);
      const counts = `${imported.length} imported, ${duplicates.length} duplicates, ${failed.length} failed`;
      await repository.record("import", [counts, ...paths.slice(0, LOGGED_PAGES)]);
      return { imported, duplicates, failed };
    });
  }

  /**
   * Reads files into memory under the same limits that `importDocuments` applies, then hands them
   * over. What is skipped here comes first in the returned `failed`, ahead of the import's own
   * failures, and `scanned` counts the files found, including those beyond the limit.
   */
  async ingestFromPath(
    path: string,
    requestedCategory?: string,
  ): Promise<KnowledgeImportResult & { scanned: number }> {
    if (!path.trim()) throw new Error("path 不能为空");
    const files = await collectImportFiles(path, supportsExtraction);
    if (files.length === 0) {
      throw new Error("这个路径下没有可导入的资料（支持 Markdown、Word、PDF、Excel、PPT、文本等）");
    }
    const category = categoryOr(requestedCategory);
    // `importDocuments` demands an existing folder, so the category is made first, in a `mutate`
    // call that has ended before the import begins its own.
    await this.#ensureCategory(category);
    const failed: KnowledgeImportResult["failed"] = [];
    // The surplus becomes a single entry: if the limit were 100, 130 files would give one entry
    // speaking of 30 files.
    if (files.length > MAX_FILES) {
      failed.push({
        filename: `...${files.length - MAX_FILES} 个文件`,
        message: `${TOO_MANY_FILES}，请分批处理`,
      });
    }
    const documents: SourceDocument[] = [];
    let totalBytes = 0;
    for (const file of files.slice(0, MAX_FILES)) {
      const filename = basename(file);
      try {
        // The size is asked before reading, so a file that is too large is not loaded.
        const { size } = await stat(file);
        if (size > MAX_FILE_BYTES) failed.push({ filename, message: FILE_TOO_LARGE });
        else if (totalBytes + size > MAX_TOTAL_BYTES)
          failed.push({ filename, message: "文件总大小超过 200MB" });
        else {
          documents.push({ filename, bytes: await readFile(file) });
          // Only files that were read use up the total. With 195 MB of 200 MB taken, a file of 8
          // MB is refused, but a later one of 4 MB still fits.
          totalBytes += size;
        }
      } catch {
        failed.push({ filename, message: "读取失败" });
      }
    }
    if (documents.length === 0) throw new Error("没有成功读取到任何资料");
    const result = await this.importDocuments(category, documents);
    return { ...result, failed: [...failed, ...result.failed], scanned: files.length };
  }

  /** Keeps a text that the agent already holds. The same text under another title or address is a duplicate. */
  async ingestSource(source: SourceText): Promise<{ path: string; title: string; duplicate: boolean }> {
    const content = source.content.trim();
    if (!content) throw new Error("正文不能为空");
    const repository = this.#repository;
    return repository.mutate(async () => {
      const category = repository.resolveCategory(categoryOr(source.category));
      const folder = join(repository.root, RAW_DIRECTORY, category.path);
      const address = collapseWhiteSpace(source.sourceUrl ?? "");
      // A blank title falls back to a name taken from the address, and then to a fixed word.
      const title = collapseWhiteSpace(source.title) || baseName(address) || "source";
      // A value such as `2024-5-1` does not match, so the header says Unknown and the file name
      // gets no date.
      const published = /^\d{4}-\d\d-\d\d$/.exec(source.publishedAt ?? "")?.[0];
      const text = [
        `# ${title}`,
        "",
        `> Source: ${address || "用户提供的正文"}`,
        `> Collected: ${calendarDate()}`,
        `> Published: ${published ?? "Unknown"}`,
        "",
        `${content}\n`,
      ].join("\n");
      // The text goes in with its header, because the stored files have one too and both sides
      // pass through `sourceBody` before they are compared.
      const existing = await this.#findRawText(text);
      if (existing) return { path: existing, title, duplicate: true };

      // `writeRawFile` applies `slug` again to the whole name, so its 80 characters include the
      // date: `2024-05-01-` takes 11 and leaves 69 for the title.
      const file = await writeRawFile(folder, `${published ? `${published}-` : ""}${slug(title)}.md`, text);
      const path = relativePath(repository.root, file);
      await repository.addPending([path]);
      await repository.appendLog("ingest-source", [path]);
      return { path, title, duplicate: false };
    });
  }

  /**
   * Takes the paths off the pending list, logs an entry for each and rebuilds the index once at
   * the end. A given title heads the entry of each path, so the `Raw:` line tells them apart; with
   * no material, the path is the heading and the title goes unused.
   */
  markProcessed(paths: readonly string[], disposition: Disposition, title?: string): Promise<void> {
    const repository = this.#repository;
    return repository.mutate(async () => {
      await repository.removePending(paths);
      const verdict = `Disposition: ${DISPOSITION_LABELS[disposition]}`;
      for (const path of paths) {
        // The evidence check reads this heading, and then misses no citation of the file.
        if (disposition === "no-material")
          await repository.appendLog(`ingest | no material: ${path}`, [verdict]);
        else await repository.appendLog(`ingest | ${title ?? path}`, [verdict, `Raw: ${path}`]);
      }
      await repository.rebuildIndex();
    });
  }

  #ensureCategory(category: string): Promise<void> {
    const repository = this.#repository;
    return repository.mutate(async () => {
      const { path, absolute } = repository.resolveCategory(category);
      // With `recursive`, `mkdir` gives the first folder it made, or undefined if nothing was
      // missing, so only a new category is logged.
      if (await mkdir(absolute, { recursive: true })) await repository.appendLog("create-category", [path]);
    });
  }

  /**
   * Writes the raw file, then the page that links to it, and returns the record, which the caller
   * must save in the manifest. The page name is sought before anything is written, so running out
   * of names leaves no raw file behind.
   */
  async #storeDocument(
    category: ResolvedPath,
    { filename, bytes }: SourceDocument,
    digest: string,
    text: string,
  ): Promise<KnowledgeSourceRecord> {
    const { root } = this.#repository;
    const title = titleOfFile(filename);
    const pageName = await freeName(category.absolute, slug(title), ".md");
    if (!pageName) throw new Error("同名文件过多");
    const rawFile = await writeRawFile(join(root, RAW_DIRECTORY, category.path), filename, bytes);
    const record = {
      id: `src_${digest.slice(0, 16)}`,
      digest,
      filename,
      rawPath: relativePath(root, rawFile),
      pagePath: `${category.path}/${pageName}`,
      importedAt: new Date().toISOString(),
    };
    // The raw file's name has been through `slug`, but the category path has not, so characters
    // that could end or alter a Markdown link are encoded.
    const link = relativePath(category.absolute, rawFile).replace(/[ ()%#]/g, encodeLinkTarget);
    // JSON quoting keeps quotes, colons and line breaks in the summary from breaking the
    // frontmatter. `#documentDigests` looks for the `> 来源：` line in this form, so the two must
    // change together.
    const page = [
      "---",
      "kind: source",
      `source_id: ${record.id}`,
      `raw_path: ${record.rawPath}`,
      `collected: ${record.importedAt}`,
      `summary: ${JSON.stringify(proseSummary(text) || `${title} 的原始资料文本`)}`,
      "---",
      `# ${title}`,
      "",
      `> 来源：[${filename.replace(/[[\]]/g, "\\$&")}](${link})`,
      "",
      `${text}\n`,
    ];
    try {
      // With `wx` the write fails instead of replacing a page that appeared after the name was
      // chosen.
      await writeFile(join(category.absolute, pageName), page.join("\n"), { flag: "wx" });
    } catch (error) {
      // Without its page the raw file would have no record pointing to it. An error in the removal
      // is swallowed so that the caller sees the one that mattered.
      await rm(rawFile, { force: true }).catch(() => {});
      throw error;
    }
    return record;
  }

  /** The pages by the digest of their text below heading and source line. */
  async #documentDigests(): Promise<Map<string, string>> {
    // Both patterns are tied to the start and cut one line each, heading first, so later headings
    // remain part of the text.
    const textOf = (content: string) => content.replace(/^\s*# .*/, "").replace(/^\s*> 来源：.*/, "");
    const pages = await this.#repository.readPages();
    // If two pages share a text, the later one in the list is the one reported.
    return new Map(pages.map(({ path, content }) => [normalizedDigest(textOf(content)), path]));
  }

  async #findRawText(text: string): Promise<string | undefined> {
    const bodyOf = (raw: string) => sourceBody(raw, { keepsFences: true });
    const wanted = bodyOf(text);
    const rawDir = join(this.#repository.root, RAW_DIRECTORY);
    // Files are read one at a time, and the search ends at the first match.
    for (const path of await walkVisibleFiles(rawDir, [".md"], () => {})) {
      if (bodyOf(await readFile(join(rawDir, path), "utf8")) === wanted) return `${RAW_DIRECTORY}/${path}`;
    }
    return undefined;
  }

  async #readSourceManifest(): Promise<KnowledgeSourceRecord[]> {
    // A manifest that cannot be read counts as empty, and so does one that is not an array.
    const items = await readJsonFile(this.#manifestPath).catch(() => undefined);
    const isSourceRecord = (item: unknown) =>
      isRecord(item) && RECORD_FIELDS.every((field) => typeof item[field] === "string");
    return Array.isArray(items) ? items.filter(isSourceRecord) : [];
  }
}

/**
 * The default value covers undefined; the fallback after trimming covers blank input.
 */
function categoryOr(category = ""): string {
  return withoutOuterSlashes(category.trim()) || DEFAULT_IMPORT_CATEGORY;
}

/**
 * Only the last ending is dropped: `report.v2.pdf` gives `report.v2`.
 */
function titleOfFile(filename: string): string {
  return collapseWhiteSpace(parse(filename).name) || "未命名文档";
}

/**
 * White space is evened out first, so texts that differ only in line wrapping get the same digest.
 */
function normalizedDigest(text: string): string {
  return sha256(collapseWhiteSpace(text));
}

/**
 * Keeps Latin letters, digits and common Chinese characters, and turns each run of anything else
 * into one dash: `Q3 报告 (Final).v2` becomes `q3-报告-final-v2`. A name with none of these, such as
 * one all in Cyrillic, becomes `untitled`.
 */
function slug(text: string): string {
  const words = text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^a-z0-9\u4e00-\u9fff]+/g, "-");
  return words.replace(/^-|-$/g, "").slice(0, 80) || "untitled";
}

/** Under a plain form of the name that no file has yet; gives the file's path. */
async function writeRawFile(folder: string, wantedName: string, content: string | Buffer): Promise<string> {
  const { name, ext } = parse(wantedName);
  // The ending keeps its dot and its case but loses other signs, and is cut to 16 characters. The
  // name is sought before the folder is made, so `freeName` must cope with a folder that does not
  // exist yet.
  const free = await freeName(folder, slug(name), ext.replace(/[^.a-z0-9]/gi, "").slice(0, 16));
  if (!free) throw new Error("同名原始文件过多");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, free), content, { flag: "wx" });
  return join(folder, free);
}
