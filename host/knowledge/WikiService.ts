import { parse, posix } from "node:path";
import { exists } from "../../runtime/files/exists.ts";
import { baseName } from "../../shared/fileNames.ts";
import {
  EXTRACT_NAME,
  isEvidenceCategory,
  type KnowledgeImportResult,
  type SentFile,
} from "../../shared/knowledge/records.ts";
import type {
  WikiCapture,
  WikiDoctorReport,
  WikiMigrationPlan,
  WikiMigrationResult,
  WikiVaultStatus,
} from "../../shared/knowledge/wiki.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { log } from "../log.ts";
import { DEFAULT_IMPORT_CATEGORY } from "./common/importFiles.ts";
import { distinct, withSlashes } from "./common/text.ts";
import { EvidenceCheck } from "./evidence/EvidenceCheck.ts";
import { type Disposition, dispositionEntry } from "./intake/dispositions.ts";
import { LegacyWikiMigrator } from "./intake/LegacyWikiMigrator.ts";
import {
  type ImportLimits,
  type SourceText,
  WikiEvidenceImporter,
  type WikiImportResult,
} from "./intake/WikiEvidenceImporter.ts";
import { writeSourcePages } from "./intake/writeSourcePages.ts";
import { prependEntries } from "./vault/activityLog.ts";
import { BOOKKEEPING_LOCK } from "./vault/WikiFileLock.ts";
import { safeSegment } from "./vault/WikiLayout.ts";
import { WikiVault } from "./vault/WikiVault.ts";
import { WikiCompatibilityAdapter } from "./WikiCompatibilityAdapter.ts";

interface Verdict {
  disposition: Disposition;
  /** The title of the page that was written from the source. */
  title?: string | undefined;
}

/**
 * Routes and tools reach the wiki only through this class. It converts the pages of older versions before anybody can
 * use them.
 */
export class WikiService {
  readonly #vault: WikiVault;
  readonly #migrator: LegacyWikiMigrator;
  readonly #importer: WikiEvidenceImporter;
  readonly #evidence: EvidenceCheck;
  #readiness: Promise<WikiMigrationResult> | undefined;

  /** Does not touch the disk. That happens at the first call of a method. */
  constructor(root: string, importLimits?: ImportLimits) {
    this.#vault = new WikiVault(root);
    this.#migrator = new LegacyWikiMigrator(this.#vault);
    this.#importer = new WikiEvidenceImporter(this.#vault, importLimits);
    this.#evidence = new EvidenceCheck(this.#vault.layout);
  }

  /** Converts the pages of older versions. All callers share one run. If that fails, the next call tries again. */
  ensureReady(): Promise<WikiMigrationResult> {
    return this.#readiness ?? this.migrate();
  }

  migrate(): Promise<WikiMigrationResult> {
    const readiness = this.#migrator.migrate().then(async (result) => {
      await this.#vault
        .tidy()
        .catch((error) => log("wiki", "The indexes were not brought up to date:", messageOf(error)));
      return result;
    });
    readiness.catch(() => {
      if (this.#readiness === readiness) this.#readiness = undefined;
    });
    this.#readiness = readiness;
    return readiness;
  }

  migrationPlan(): Promise<WikiMigrationPlan> {
    return this.#migrator.plan();
  }

  async vault(): Promise<WikiVault> {
    await this.ensureReady();
    return this.#vault;
  }

  async compatibility(): Promise<WikiCompatibilityAdapter> {
    return new WikiCompatibilityAdapter(await this.vault(), this.#evidence);
  }

  async scaffold(categories: readonly string[]): Promise<WikiVaultStatus> {
    const vault = await this.vault();
    await vault.scaffold(categories);
    return vault.status();
  }

  async import(path: string, category?: string, signal?: AbortSignal): Promise<WikiImportResult> {
    await this.ensureReady();
    return this.#importer.import(path, category, signal);
  }

  async importFiles(
    category: string | undefined,
    files: readonly SentFile[],
  ): Promise<KnowledgeImportResult> {
    await this.ensureReady();
    const { imported, duplicates, failed } = await this.#importer.importFiles(files, category);
    return {
      imported: imported.map(({ source, evidence }) => ({
        path: evidence,
        title: parse(baseName(source)).name,
      })),
      duplicates: duplicates.map(({ source, existingPath }) => ({ filename: source, existingPath })),
      failed: failed.map(({ source, message }) => ({ filename: source, message })),
    };
  }

  /** Imports documents like `import`, and also creates a page with the text of each. */
  async ingest(
    path: string,
    category = DEFAULT_IMPORT_CATEGORY,
    signal?: AbortSignal,
  ): Promise<WikiImportResult & { pages: string[] }> {
    const vault = await this.vault();
    safeSegment(category, "knowledge.invalidImportCategory");
    const result = await this.#importer.import(path, category, signal);
    const imported = result.imported.map(({ evidence }) => evidence);
    const known: string[] = [];
    for (const { existingPath } of result.duplicates) {
      const extract = `${posix.dirname(existingPath)}/${EXTRACT_NAME}`;
      if (await exists(vault.layout.absolute(extract))) known.push(extract);
    }
    const texts = distinct([...imported, ...known]);
    const pages = texts.length > 0 ? await writeSourcePages(vault, texts, category) : [];
    return { ...result, pages: pages.slice(0, imported.length) };
  }

  async ingestText(text: SourceText): Promise<{ evidence: string; duplicate: boolean }> {
    const vault = await this.vault();
    const stored = await this.#importer.importText(text);
    await writeSourcePages(vault, [stored.evidence], text.category ?? DEFAULT_IMPORT_CATEGORY);
    return stored;
  }

  /**
   * The material that is not worked into pages yet: documents by their path from the knowledge root, findings from a
   * chat by their id.
   */
  async pending(): Promise<string[]> {
    const { queue, layout } = await this.vault();
    return (await queue.list("queued")).map(({ id, captureKind, evidence }) =>
      captureKind === "chat-only" ? id : layout.relativeToRoot(evidence),
    );
  }

  /**
   * Takes material out of the queue of what is to be worked into pages. `paths` may name its text or its original, both
   * absolute or from the knowledge root, the page that holds its text, or its id in the queue. With a `verdict`, the
   * log records what came of the material.
   */
  async markProcessed(paths: readonly string[], verdict?: Verdict): Promise<void> {
    const vault = await this.vault();
    const { queue, layout } = vault;
    const normalize = (path: string) => posix.normalize(withSlashes(path.trim()));
    const pages = new Map((await vault.pages()).map((page) => [page.path, page]));
    const materialOf = (path: string) => {
      const page = pages.get(path);
      return page && isEvidenceCategory(page.type) ? [path, ...page.sources] : [path];
    };
    const named = distinct(paths.map(normalize));
    const wanted = new Set(named.flatMap(materialOf));
    const isWanted = ({ id, evidence, attachments }: WikiCapture) =>
      [id, evidence, ...attachments].some(
        (name) => wanted.has(normalize(name)) || wanted.has(layout.relativeToRoot(name)),
      );
    for (const { id } of (await queue.list("queued")).filter(isWanted)) {
      if (await queue.claim(id)) await queue.complete(id);
    }
    for (const { id } of (await queue.list("processing")).filter(isWanted)) await queue.complete(id);
    if (!verdict) return;
    const { disposition, title } = verdict;
    const textOf = (path: string) => materialOf(path).findLast((name) => name.startsWith(".raw/")) ?? path;
    const entries = named.map((path) => dispositionEntry(textOf(path), disposition, title));
    await vault.lock.run(BOOKKEEPING_LOCK, () => prependEntries(layout.log, entries));
  }

  async doctor(): Promise<WikiDoctorReport> {
    const { complete, skippedPages } = await this.ensureReady();
    const recovered = await this.#vault.queue.recoverStale();
    return { recovered, migration: { complete, skippedPages }, ...(await this.#vault.lint()) };
  }
}
