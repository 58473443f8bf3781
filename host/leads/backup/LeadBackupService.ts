import { createHash, randomUUID } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { backup, DatabaseSync } from "node:sqlite";
import { runAside } from "../../../runtime/aside/runAside.ts";
import { renameWhenFree } from "../../../runtime/files/atomicFile.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { log } from "../../log.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { BUSY_TIMEOUT_MS } from "../database/CachedStatementDatabase.ts";
import type { Clock } from "../database/values.ts";
import { SNAPSHOT, snapshotFolder } from "./snapshotFiles.ts";

export const FOUR_HOURS_MS = 4 * 60 * 60 * 1000;
const DEFAULT_RETENTION = 42;
const SHORTEST_DELAY_MS = 1000;

const CHECK = new URL("./checkSnapshot.child.ts", import.meta.url);
const REINDEX = new URL("./reindex.child.ts", import.meta.url);
const SOUND = "ok";

/** A temporary copy, or a file that SQLite keeps beside it while the copy is open. */
const TEMPORARY_COPY = /^\.leads-.*\.tmp\.sqlite(?:-journal|-wal|-shm)?$/;

interface LeadBackupManifest {
  version: 1;
  /**
   * When the last copy was made and verified, even if it was the same as before and not kept. The other fields describe
   * the last copy that was kept.
   */
  lastCheckedAt: number;
  lastBackupAt: number;
  lastHash: string;
  lastFile: string;
  lastSize: number;
}

export interface LeadBackupRunResult {
  status: "not-due" | "source-missing" | "unchanged" | "created";
  checkedAt: number;
  nextCheckAt: number;
  backupPath?: string;
}

export interface LeadBackupOptions {
  databasePath: string;
  backupDirectory?: string;
  intervalMs?: number;
  /** How many snapshots are kept. */
  retention?: number;
  now?: Clock;
  /** Runs a repair of the live file while the host isn't writing to it, because another process does the repair. */
  whenFree?: WhenFree;
}

export type WhenFree = (work: () => Promise<void>) => Promise<void>;

/** Copies the live lead database, verifies the copy, and keeps it if it differs from the last one. */
export class LeadBackupService {
  readonly databasePath: string;
  readonly intervalMs: number;
  readonly #folder: string;
  readonly #manifestPath: string;
  readonly #retention: number;
  readonly #now: Clock;
  readonly #whenFree: WhenFree;
  #inFlight: Promise<LeadBackupRunResult> | undefined;

  constructor(options: LeadBackupOptions) {
    this.databasePath = resolve(options.databasePath);
    this.intervalMs = Math.max(SHORTEST_DELAY_MS, options.intervalMs ?? FOUR_HOURS_MS);
    this.#folder = resolve(options.backupDirectory ?? snapshotFolder(this.databasePath));
    this.#manifestPath = join(this.#folder, "manifest.json");
    this.#retention = Math.max(1, options.retention ?? configuredRetention());
    this.#now = options.now ?? Date.now;
    this.#whenFree = options.whenFree ?? ((work) => work());
  }

  runIfDue(): Promise<LeadBackupRunResult> {
    return this.#serialized(async (checkedAt, manifest) => {
      const nextCheckAt = manifest ? manifest.lastCheckedAt + this.intervalMs : checkedAt;
      if (checkedAt < nextCheckAt) return { status: "not-due", checkedAt, nextCheckAt };
      return this.#createSnapshotIfChanged(checkedAt, manifest);
    });
  }

  runNow(): Promise<LeadBackupRunResult> {
    return this.#serialized((checkedAt, manifest) => this.#createSnapshotIfChanged(checkedAt, manifest));
  }

  async delayUntilDue(): Promise<number> {
    const manifest = await this.#readManifest();
    return Math.max(SHORTEST_DELAY_MS, manifest ? manifest.lastCheckedAt + this.intervalMs - this.#now() : 0);
  }

  /** If a backup is already running, a second caller gets the result of that one. */
  #serialized(attempt: (checkedAt: number, manifest?: LeadBackupManifest) => Promise<LeadBackupRunResult>) {
    const checkedAt = this.#now();
    this.#inFlight ??= this.#readManifest()
      .then((manifest) => attempt(checkedAt, manifest))
      .finally(() => {
        this.#inFlight = undefined;
      });
    return this.#inFlight;
  }

  async #createSnapshotIfChanged(
    checkedAt: number,
    previous?: LeadBackupManifest,
  ): Promise<LeadBackupRunResult> {
    const times = { checkedAt, nextCheckAt: checkedAt + this.intervalMs };
    if (!existsSync(this.databasePath)) return { status: "source-missing", ...times };
    await mkdir(this.#folder, { recursive: true });
    await this.#removeStaleTemporaryFiles();
    const copy = join(this.#folder, `.leads-${randomUUID()}.tmp.sqlite`);
    try {
      await copyDatabase(this.databasePath, copy);
      if ((await checkSnapshot(copy)) !== SOUND) await this.#copyAfterMending(copy);
      const hash = await hashFile(copy);
      if (previous?.lastHash === hash && (await this.#filesNamed(SNAPSHOT)).includes(previous.lastFile)) {
        await this.#writeManifest({ ...previous, lastCheckedAt: checkedAt });
        return { status: "unchanged", ...times };
      }
      const name = snapshotFileName(checkedAt, hash);
      const backupPath = join(this.#folder, name);
      await renameWhenFree(copy, backupPath);
      const { size } = await stat(backupPath);
      const kept = { lastBackupAt: checkedAt, lastHash: hash, lastFile: name, lastSize: size };
      await this.#writeManifest({ version: 1, lastCheckedAt: checkedAt, ...kept });
      await this.#pruneOldSnapshots(name);
      return { status: "created", ...times, backupPath };
    } finally {
      // A temporary file that cannot be removed now is removed by the next backup.
      await this.#removeStaleTemporaryFiles().catch(() => {});
    }
  }

  /** If only the indexes are damaged, rebuilding them mends the live file, and a new copy of it is sound. */
  async #copyAfterMending(copy: string): Promise<void> {
    await this.#whenFree(() => runAside(REINDEX, this.databasePath, { inProcess: true })).catch(() => {});
    await copyDatabase(this.databasePath, copy);
    const verdict = await checkSnapshot(copy);
    if (verdict !== SOUND) throw new Error("Lead backup failed SQLite integrity_check", { cause: verdict });
  }

  async #readManifest(): Promise<LeadBackupManifest | undefined> {
    try {
      const manifest = await readJsonFile(this.#manifestPath);
      const isValid = isRecord(manifest) && manifest.version === 1 && Number.isFinite(manifest.lastCheckedAt);
      return isValid ? (manifest as unknown as LeadBackupManifest) : undefined;
    } catch (error) {
      log("lead-backup", "Ignoring invalid manifest:", error);
      return undefined;
    }
  }

  #writeManifest(manifest: LeadBackupManifest): Promise<void> {
    return new AtomicJsonFileWriter(this.#manifestPath).write(manifest);
  }

  /** The names of snapshots sort by time. The newest is always kept, even if the clock has been set back. */
  async #pruneOldSnapshots(newest: string): Promise<void> {
    const others = (await this.#filesNamed(SNAPSHOT)).filter((name) => name !== newest);
    await this.#remove(
      others
        .sort()
        .reverse()
        .slice(this.#retention - 1),
    );
  }

  async #removeStaleTemporaryFiles(): Promise<void> {
    await this.#remove(await this.#filesNamed(TEMPORARY_COPY));
  }

  async #filesNamed(pattern: RegExp): Promise<string[]> {
    const entries = await readdir(this.#folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isFile() && pattern.test(entry.name)).map((entry) => entry.name);
  }

  async #remove(names: string[]): Promise<void> {
    for (const name of names) await rm(join(this.#folder, name), { force: true });
  }
}

function configuredRetention(): number {
  const count = Number(process.env.TAVO_LEADS_BACKUP_RETENTION);
  return Number.isInteger(count) && count > 0 ? count : DEFAULT_RETENTION;
}

async function copyDatabase(path: string, copy: string): Promise<void> {
  const source = new DatabaseSync(path, { readOnly: true, timeout: BUSY_TIMEOUT_MS });
  try {
    // Without an open read transaction, `backup` starts over whenever another connection writes, and may never end.
    source.exec("BEGIN; SELECT count(*) FROM sqlite_schema");
    await backup(source, copy, { rate: 256 });
  } finally {
    source.close();
  }
}

function checkSnapshot(copy: string): Promise<string> {
  return runAside(CHECK, copy, { inProcess: true });
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path, { highWaterMark: 1 << 20 })) hash.update(chunk);
  return hash.digest("hex");
}

function snapshotFileName(time: number, hash: string): string {
  return `leads-${new Date(time).toISOString().replace(/[:.]/g, "-")}-${hash.slice(0, 10)}.sqlite`;
}
