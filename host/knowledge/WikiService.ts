import { parse, posix } from "node:path";
import { baseName } from "../../shared/fileNames.ts";
import type { KnowledgeImportResult, SentFile } from "../../shared/knowledge/records.ts";
import type {
  WikiCapture,
  WikiDoctorReport,
  WikiMigrationPlan,
  WikiMigrationResult,
  WikiVaultStatus,
} from "../../shared/knowledge/wiki.ts";
import { withSlashes } from "./common/text.ts";
import { LegacyWikiMigrator } from "./intake/LegacyWikiMigrator.ts";
import { WikiEvidenceImporter, type WikiImportResult } from "./intake/WikiEvidenceImporter.ts";
import type { WikiVault } from "./vault/WikiVault.ts";
import { WikiCompatibilityAdapter } from "./WikiCompatibilityAdapter.ts";

/** The front door of the wiki for routes and tools. Nobody gets through before older pages are converted. */
export class WikiService {
  readonly #vault: WikiVault;
  readonly #migrator: LegacyWikiMigrator;
  readonly #importer: WikiEvidenceImporter;
  #readiness: Promise<WikiMigrationResult> | undefined;

  constructor(vault: WikiVault) {
    this.#vault = vault;
    this.#migrator = new LegacyWikiMigrator(vault);
    this.#importer = new WikiEvidenceImporter(vault);
  }

  /** All callers share one run; one that fails is forgotten, so that the next call tries again. */
  ensureReady(): Promise<WikiMigrationResult> {
    return this.#readiness ?? this.migrate();
  }

  migrate(): Promise<WikiMigrationResult> {
    const readiness = this.#migrator.migrate().then(async (result) => {
      await this.#vault.tidy();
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
    return new WikiCompatibilityAdapter(await this.vault());
  }

  async scaffold(categories: readonly string[]): Promise<WikiVaultStatus> {
    const vault = await this.vault();
    await vault.scaffold(categories);
    return vault.status();
  }

  async import(path: string, category?: string): Promise<WikiImportResult> {
    await this.ensureReady();
    return this.#importer.import(path, category);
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

  /** Archives the open captures of these evidence files, named absolutely or from the root. */
  async markProcessed(paths: readonly string[]): Promise<void> {
    const { queue, layout } = await this.vault();
    const normalize = (path: string) => posix.normalize(withSlashes(path.trim()));
    const wanted = new Set(paths.map(normalize));
    const isWanted = ({ evidence }: WikiCapture) =>
      wanted.has(normalize(evidence)) || wanted.has(layout.relativeToRoot(evidence));
    for (const { id } of (await queue.list("queued")).filter(isWanted)) {
      if (await queue.claim(id)) await queue.complete(id);
    }
    for (const { id } of (await queue.list("processing")).filter(isWanted)) await queue.complete(id);
  }

  async doctor(): Promise<WikiDoctorReport> {
    const { complete, skippedPages } = await this.ensureReady();
    const recovered = await this.#vault.queue.recoverStale();
    return { recovered, migration: { complete, skippedPages }, ...(await this.#vault.lint()) };
  }
}
