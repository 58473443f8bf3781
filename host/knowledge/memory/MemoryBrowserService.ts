import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import {
  encodeEntry,
  entryDate,
  parseEntries,
  storedForm,
} from "../../../runtime/extensions/memory/entries.ts";
import type { MemoryFiles } from "../../../runtime/extensions/memory/MemoryFiles.ts";
import { type MemoryLayout, NO_PROJECT } from "../../../runtime/extensions/memory/MemoryLayout.ts";
import { isMissing } from "../../../runtime/files/atomicFile.ts";
import {
  type ListPage,
  MEMORY_CHANGED_MEANWHILE,
  type MemoryFileSummary,
} from "../../../shared/api/memory.ts";
import type { MemoryCategory, MemoryDocument, MemoryEntry } from "../../../shared/memory.ts";
import { ApiFailure } from "../../api/ApiFailure.ts";
import {
  LegacyMemoryUpgradeService,
  type LegacyUpgradeRecord,
  type LegacyUpgradeReport,
} from "./LegacyMemoryUpgradeService.ts";
import { pageOf } from "./pageOf.ts";

const BETWEEN_BLOCKS = "\n\n---\n\n";

/** Lets the user read the documents of the memory, and save each of them as a whole. */
export class MemoryBrowserService {
  readonly #layout: MemoryLayout;
  readonly #files: MemoryFiles;
  readonly #report: string;

  constructor(layout: MemoryLayout, files: MemoryFiles) {
    this.#layout = layout;
    this.#files = files;
    this.#report = LegacyMemoryUpgradeService.reportPath(layout);
  }

  async readDocument(category: MemoryCategory, workspacePath?: string): Promise<MemoryDocument> {
    const path = this.#layout.documentPath(category, workspacePath);
    return { category, path, entries: path === null ? [] : parseEntries(await this.#files.read(path)) };
  }

  /**
   * `basedOn` has the entries that the user saw when he began to edit. Entries that were added since then stay. If one
   * that he saw was changed or removed, nothing is saved.
   */
  async writeDocument(
    category: MemoryCategory,
    workspacePath: string | undefined,
    given: MemoryEntry[],
    basedOn?: string[],
  ): Promise<MemoryDocument> {
    const path = this.#layout.documentPath(category, workspacePath);
    if (path === null) throw new Error(NO_PROJECT);
    let entries: MemoryEntry[] = [];
    await this.#files.update(path, (texts) => {
      const present = parseEntries(texts);
      if (basedOn?.some((content, position) => present[position]?.content !== content)) {
        throw new ApiFailure(MEMORY_CHANGED_MEANWHILE, "记忆已变更，请刷新后重试", 409);
      }
      const today = entryDate();
      const unchanged = new Set(present.map(({ content }) => storedForm(content)));
      entries = [...given, ...present.slice(basedOn?.length ?? present.length)].flatMap((entry) => {
        const content = storedForm(entry.content);
        const last = (unchanged.has(content) && entry.last) || today;
        const meta = entry.meta?.trim() || undefined;
        return content === "" ? [] : { content, created: entry.created || today, last, meta };
      });
      return entries.map((entry) => encodeEntry(entry, today));
    });
    return { category, path, entries };
  }

  async list(page?: unknown, pageSize?: unknown): Promise<ListPage<MemoryFileSummary>> {
    const summaries = await Promise.all(
      [this.#layout.user, this.#layout.global, this.#report].map(summaryOf),
    );
    return pageOf(summaries.flat(), page, pageSize);
  }

  /** Returns one of the files that `list` names, as Markdown for the user to read. */
  async read(filename: string): Promise<string> {
    const { user, global } = this.#layout;
    if (filename === basename(user)) return formatRuntimeMemory(await this.#files.read(user), "用户");
    if (filename === basename(global)) return formatRuntimeMemory(await this.#files.read(global), "助手");
    if (filename === basename(this.#report)) return this.#readLegacyUpgradeReport();
    throw new Error("无效的记忆文件名");
  }

  async #readLegacyUpgradeReport(): Promise<string> {
    const text = await readFile(this.#report, "utf8").catch(() => undefined);
    if (text === undefined) return "旧记忆升级报告尚未生成。";
    try {
      const { imported, review, skipped } = JSON.parse(text) as LegacyUpgradeReport;
      return [
        "# 旧记忆升级报告",
        "旧文件均已保留。仅将可复用的工作经验迁入长期记忆；旧身份、角色和产品资料需要复核后再更新，避免覆盖当前资料。",
        reportSection("已迁入", imported),
        reportSection("待复核", review),
        reportSection("未迁入", skipped),
      ].join(BETWEEN_BLOCKS);
    } catch {
      return "旧记忆升级报告暂时无法读取。原始记忆文件未受影响。";
    }
  }
}

function formatRuntimeMemory(texts: string[], owner: string): string {
  const blocks = texts.map((text, position) => `## 记忆 ${position + 1}\n\n${text}`);
  return blocks.join(BETWEEN_BLOCKS) || `暂时没有可显示的${owner}长期记忆。`;
}

function reportSection(title: string, records: LegacyUpgradeRecord[]): string {
  const lines = records.map(({ filename, reason }) => `- ${filename}：${reason}`);
  return `## ${title}（${records.length} 条）\n\n${lines.join("\n") || "- 无"}`;
}

/** Returns an empty list if the file is missing or empty. */
async function summaryOf(path: string): Promise<MemoryFileSummary[]> {
  const found = await stat(path).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!found?.isFile() || found.size === 0) return [];
  const updatedAt = found.mtime.toLocaleString("zh-CN", {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
  const { size } = found;
  return [{ filename: basename(path), type: "global", scope: "global", size, updatedAt, deletable: false }];
}
