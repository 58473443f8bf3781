import { randomUUID } from "node:crypto";
import { readFile, rm, stat } from "node:fs/promises";
import { join, parse } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { baseName } from "../../../shared/fileNames.ts";
import type { SentFile } from "../../../shared/knowledge/records.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { sha256 } from "../common/files.ts";
import {
  checkFileCount,
  collectImportFiles,
  DEFAULT_IMPORT_CATEGORY,
  MAX_FILE_BYTES,
  MAX_FILES,
  MAX_TOTAL_BYTES,
  TOO_MANY_FILES,
} from "../common/importFiles.ts";
import { firstCharacters, timeStamp } from "../common/text.ts";
import { extractText, supportsExtraction } from "../extraction/extractText.ts";
import { safeSegment } from "../vault/WikiLayout.ts";
import type { WikiVault } from "../vault/WikiVault.ts";

/** In every bundle, beside the file that it was taken from. */
export const EXTRACT_NAME = "content.md";
/** With the time and the id before it, a folder's name stays within 255 bytes. */
const LONGEST_FOLDER_STEM = 50;

export interface WikiImportResult {
  scanned: number;
  imported: { source: string; evidence: string; captureId: string }[];
  duplicates: { source: string; existingPath: string }[];
  failed: { source: string; message: string }[];
}

interface Candidate {
  /** The path or the name that it came by. */
  source: string;
  size(): Promise<number>;
  load(): Promise<Buffer>;
}

/** Copies files into the raw layer, each with its text beside it, and queues a capture for each. It writes no page. */
export class WikiEvidenceImporter {
  readonly #vault: WikiVault;
  /** Two imports at once would both take the same file for new. */
  readonly #imports = new SerialQueue();

  constructor(vault: WikiVault) {
    this.#vault = vault;
  }

  async import(inputPath: string, category = DEFAULT_IMPORT_CATEGORY): Promise<WikiImportResult> {
    const files = await collectImportFiles(inputPath, supportsExtraction);
    if (files.length === 0) throw new Error("路径里没有可提取正文的资料");
    const candidates = files.slice(0, MAX_FILES).map((source) => ({
      source,
      size: async () => (await stat(source)).size,
      load: () => readFile(source),
    }));
    const result = await this.#importAll(candidates, category);
    if (files.length > MAX_FILES) result.failed.push({ source: inputPath, message: TOO_MANY_FILES });
    return result;
  }

  async importFiles(
    files: readonly SentFile[],
    category = DEFAULT_IMPORT_CATEGORY,
  ): Promise<WikiImportResult> {
    checkFileCount(files);
    if (!files.some(({ filename }) => supportsExtraction(filename))) throw new Error("没有可提取正文的资料");
    const candidates = files.map(({ filename, base64 }) => ({
      source: filename,
      size: async () => Buffer.byteLength(base64, "base64"),
      load: async () => Buffer.from(base64, "base64"),
    }));
    return this.#importAll(candidates, category);
  }

  #importAll(candidates: Candidate[], category: string): Promise<WikiImportResult> {
    return this.#imports.run(async () => {
      await this.#vault.initialize();
      const manifest = await this.#vault.manifest.read();
      const pathsByDigest = new Map(Object.entries(manifest).map(([path, entry]) => [entry.sha256, path]));
      const result: WikiImportResult = {
        scanned: candidates.length,
        imported: [],
        duplicates: [],
        failed: [],
      };
      let totalBytes = 0;
      for (const { source, size, load } of candidates) {
        try {
          if (!supportsExtraction(source)) throw new Error("暂不支持这个文件格式");
          const name = safeSegment(baseName(source), "资料名称");
          checkSize(await size(), totalBytes);
          const bytes = await load();
          // The file may have grown in between.
          checkSize(bytes.length, totalBytes);
          totalBytes += bytes.length;
          const digest = sha256(bytes);
          const existingPath = pathsByDigest.get(digest);
          if (existingPath !== undefined) {
            result.duplicates.push({ source, existingPath });
            continue;
          }
          const { original, evidence, captureId } = await this.#storeBundle(name, bytes, category);
          result.imported.push({ source, evidence, captureId });
          pathsByDigest.set(digest, original);
        } catch (error) {
          result.failed.push({ source, message: messageOf(error) });
        }
      }
      return result;
    });
  }

  async #storeBundle(name: string, bytes: Buffer, category: string) {
    const { layout, queue, manifest } = this.#vault;
    const text = await extractText(name, bytes);
    const now = new Date();
    const stem = safeSegment(parse(name).name, "资料名称", ".md");
    // Windows cannot open a folder whose name ends in a dot, and many a company's does.
    const shortStem = firstCharacters(stem, LONGEST_FOLDER_STEM).replace(/[. ]+$/, "");
    const bundleName = `${timeStamp(now)}-${randomUUID().slice(0, 8)}-${shortStem}`;
    const bundle = join(layout.raw, safeSegment(category, "导入分类"), bundleName);
    const original = join(bundle, name.toLowerCase() === EXTRACT_NAME ? "content.original.md" : name);
    const extract = join(bundle, EXTRACT_NAME);
    let captureId: string;
    try {
      await replaceFile(original, bytes);
      await replaceFile(
        extract,
        `# ${stem}\n\n> Original: ${name}\n> Imported: ${now.toISOString()}\n\n${text}\n`,
      );
      ({ id: captureId } = await queue.enqueue({
        title: `Import: ${stem}`,
        body: `从本地资料导入。综合可长期复用的知识对象，保留证据路径，不要把全文机械复制成页面。\n\nOriginal: ${original}`,
        captureKind: "raw-direct",
        evidence: extract,
        suggestedAction: "augment",
        attachments: [original],
      }));
    } catch (error) {
      await rm(bundle, { recursive: true, force: true }).catch(() => {});
      throw error;
    }
    // Last, so that a file never counts as a duplicate without a capture that leads to it.
    await manifest.track([original, extract]);
    return { original: layout.relativeToRoot(original), evidence: layout.relativeToRoot(extract), captureId };
  }
}

function checkSize(size: number, totalBytes: number): void {
  if (size > MAX_FILE_BYTES) throw new Error("单个文件超过 10 MB");
  if (totalBytes + size > MAX_TOTAL_BYTES) throw new Error("本次导入总大小超过 200 MB");
}
