import { dirname, join } from "node:path";
import { encodeEntry, entryDate } from "../../../runtime/extensions/memory/entries.ts";
import type { MemoryFiles } from "../../../runtime/extensions/memory/MemoryFiles.ts";
import type { MemoryLayout } from "../../../runtime/extensions/memory/MemoryLayout.ts";
import { log } from "../../log.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { collapseWhiteSpace } from "../common/text.ts";
import {
  classify,
  type Disposition,
  type LegacyMemoryDocument,
  readLegacyDocuments,
  reasonFor,
} from "./legacyDocuments.ts";

const REPORT_FILE = "legacy-upgrade-report.json";
/**
 * If nothing but the time has changed in the report on the old memory files, it is written only after this delay. By
 * then the run has sent its first model request, which the write would have held up.
 */
const NEW_TIME_DELAY_MS = 2000;

export interface LegacyUpgradeRecord {
  filename: string;
  digest: string;
  reason: string;
}

export interface LegacyUpgradeReport extends Record<Disposition, LegacyUpgradeRecord[]> {
  version: 1;
  updatedAt: string;
}

/**
 * Copies each reusable lesson from the old memory files into an entry of the global memory. The old files are never
 * changed.
 */
export class LegacyMemoryUpgradeService {
  readonly #oldFolder: string;
  readonly #target: string;
  readonly #files: MemoryFiles;
  readonly #report: AtomicJsonFileWriter;
  /** The lists of the last written report as JSON, to see whether a new report differs from it. */
  #reported: string | undefined;
  #writing: Promise<void> = Promise.resolve();
  #newTime: NodeJS.Timeout | undefined;

  constructor(agentDirectory: string, layout: MemoryLayout, files: MemoryFiles) {
    this.#oldFolder = join(dirname(agentDirectory), "memory");
    this.#target = layout.global;
    this.#files = files;
    this.#report = new AtomicJsonFileWriter(LegacyMemoryUpgradeService.reportPath(layout));
  }

  static reportPath(layout: MemoryLayout): string {
    return join(layout.folder, REPORT_FILE);
  }

  async upgrade(): Promise<LegacyUpgradeReport> {
    const documents = await readLegacyDocuments(this.#oldFolder);
    const updatedAt = new Date().toISOString();
    const report: LegacyUpgradeReport = { version: 1, updatedAt, imported: [], review: [], skipped: [] };
    if (documents.length > 0) {
      await this.#files.update(this.#target, (entries) =>
        reconcileImportedEntries(entries, documents, report),
      );
    }
    await this.#writeReport(report);
    return report;
  }

  /**
   * Resolves when no report is being written any more. A report that differs from the last one only in its time is
   * written later; if it still waits, it is dropped.
   */
  idle(): Promise<void> {
    clearTimeout(this.#newTime);
    return this.#writing;
  }

  /** If only the time in the report is new, it is written later, so that the run need not wait for the disk. */
  async #writeReport(report: LegacyUpgradeReport): Promise<void> {
    const lists = JSON.stringify([report.imported, report.review, report.skipped]);
    clearTimeout(this.#newTime);
    if (lists === this.#reported) {
      this.#newTime = setTimeout(() => this.#write(report).catch(() => {}), NEW_TIME_DELAY_MS).unref();
      return;
    }
    await this.#write(report);
    this.#reported = lists;
  }

  #write(report: LegacyUpgradeReport): Promise<void> {
    const written = this.#report.write(report);
    this.#writing = written.catch((error) => {
      this.#reported = undefined;
      log("Memory", "The upgrade report was not written:", error);
    });
    return written;
  }
}

/** The name of the old file from which an entry was copied; undefined for all other entries. */
export function legacySourceOf(entry: string): string | undefined {
  return /^历史工作经验（来源：(.+)）\r?\n/.exec(entry)?.[1];
}

/**
 * Returns the memory's entries, in which those copied from old files are brought up to date. Notes in `report` what has
 * become of each file.
 */
function reconcileImportedEntries(
  entries: string[],
  documents: LegacyMemoryDocument[],
  report: LegacyUpgradeReport,
): string[] {
  const gists = entries.map(gistOf);
  const additions = documents.flatMap((document) => {
    const { filename, digest, body } = document;
    const disposition = classify(document);
    const text = `历史工作经验（来源：${filename}）\n${body}`;
    const known = disposition === "imported" ? entries[gists.indexOf(gistOf(text))] : undefined;
    if (known !== undefined && legacySourceOf(known) !== filename) {
      report.skipped.push({ filename, digest, reason: "已存在相同内容，无需重复迁入" });
      return [];
    }
    report[disposition].push({ filename, digest, reason: reasonFor(document, disposition) });
    return disposition === "imported" ? (known ?? text) : [];
  });
  const names = new Set<string | undefined>(documents.map(({ filename }) => filename));
  const result = [...entries.filter((entry) => !names.has(legacySourceOf(entry))), ...additions];
  if (result.length === entries.length && result.every((entry, position) => entry === entries[position])) {
    return entries;
  }
  return result.map((content) =>
    content.includes("<!-- created=") ? content : encodeEntry({ content }, entryDate()),
  );
}

/** An entry's text without its date and with single blanks. Two entries with the same text count as the same one. */
function gistOf(entry: string): string {
  return collapseWhiteSpace(entry.replace(/<!--\s*created=[^>]*-->[ \t]*$/m, ""));
}
