import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { closeSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { TestLeads, temporaryFolder } from "../testing/leadFixtures.ts";
import { company } from "../testing/results.ts";
import { LeadBackupScheduler } from "./LeadBackupScheduler.ts";
import { FOUR_HOURS_MS, LeadBackupService } from "./LeadBackupService.ts";

function backedUpLeads() {
  const leads = new TestLeads();
  const folder = join(dirname(leads.path), "backups");
  const backups = new LeadBackupService({ databasePath: leads.path, now: () => leads.time });
  const change = () => leads.search({ companies: [company(`Firm ${leads.time}`)] });
  const files = () => readdirSync(folder).sort();
  const manifest = () => JSON.parse(readFileSync(join(folder, "manifest.json"), "utf8"));
  const digests = () => files().map((name) => `${name} ${digestOf(join(folder, name))}`);
  return { leads, folder, backups, change, files, manifest, digests };
}

function digestOf(path: string): string {
  return createHash("sha256").update(readFileSync(path)).digest("hex");
}

describe("a check", () => {
  test("keeps a copy when one is due and the last is different or gone", async () => {
    const { leads, folder, backups, change, files, manifest } = backedUpLeads();
    const start = leads.time;
    const [first, shared] = await Promise.all([backups.runIfDue(), backups.runNow()]);
    expect(shared).toBe(first);
    const path = first.backupPath ?? "";
    const lastHash = digestOf(path);
    const lastFile = `leads-2026-01-01T00-00-00-000Z-${lastHash.slice(0, 10)}.sqlite`;
    const kept = { version: 1, lastBackupAt: start, lastHash, lastFile, lastSize: readFileSync(path).length };
    expect(manifest()).toEqual({ ...kept, lastCheckedAt: start });

    leads.time += FOUR_HOURS_MS - 5000;
    expect(await backups.runIfDue()).toMatchObject({ status: "not-due", nextCheckAt: start + FOUR_HOURS_MS });
    expect(await backups.delayUntilDue()).toBe(5000);
    leads.time += 5000;
    for (const name of [".leads-1.tmp.sqlite", ".leads-1.tmp.sqlite-wal", "notes.txt"])
      writeFileSync(join(folder, name), "");
    expect(await backups.runIfDue()).toMatchObject({ status: "unchanged" });
    expect(manifest()).toEqual({ ...kept, lastCheckedAt: leads.time });
    expect(files()).toEqual([lastFile, "manifest.json", "notes.txt"]);

    rmSync(path);
    expect(await backups.runNow()).toMatchObject({ status: "created" });
    change();
    writeFileSync(join(folder, "manifest.json"), JSON.stringify({ ...manifest(), version: 2 }));
    expect(await backups.runIfDue()).toMatchObject({ status: "created" });
    expect(files()).toHaveLength(4);
  });

  test.each([
    [" 5 ", 5],
    ["0", 42],
    ["2.5", 42],
  ])("with the retention %j keeps %i snapshots, the new one among them", async (setting, count) => {
    vi.stubEnv("TAVO_LEADS_BACKUP_RETENTION", setting);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { folder, backups, change, files } = backedUpLeads();
    await backups.runNow();
    // Made while the computer's clock was years ahead.
    const later = Array.from({ length: 50 }, (_, index) => `leads-${2100 + index}.sqlite`);
    for (const name of later) writeFileSync(join(folder, name), "");
    change();
    const { backupPath = "" } = await backups.runNow();
    expect(files()).toEqual([basename(backupPath), ...later.slice(1 - count), "manifest.json"]);
  });

  test("of a damaged file leaves the older snapshots as they are", async () => {
    const { leads, backups, change, digests } = backedUpLeads();
    change();
    await backups.runNow();
    const before = digests();
    const [[page, size]] = leads.rows(
      "SELECT rootpage, page_size FROM sqlite_schema, pragma_page_size WHERE name = 'companies'",
    ) as [[number, number]];
    leads.close();
    const file = openSync(leads.path, "r+");
    writeSync(file, Buffer.alloc(size, 0xff), 0, size, (page - 1) * size);
    closeSync(file);
    await expect(backups.runNow()).rejects.toThrow("Lead backup failed SQLite integrity_check");
    expect(digests()).toEqual(before);
  });

  test("of a file whose indexes are wrong mends them, there and in the copy", async () => {
    const { leads, backups, change } = backedUpLeads();
    change();
    leads.close();
    const check = (path: string) => {
      using file = new DatabaseSync(path);
      return file.prepare("PRAGMA integrity_check(1)").get()?.integrity_check;
    };
    {
      using file = new DatabaseSync(leads.path, { defensive: false });
      const twoIndexes = "name IN ('ix_companies_deleted', 'ix_companies_country')";
      const pages = file
        .prepare(`SELECT total(rootpage) AS sum FROM sqlite_schema WHERE ${twoIndexes}`)
        .get();
      // Each then has the other's entries.
      file.exec(`PRAGMA writable_schema = ON;
        UPDATE sqlite_schema SET rootpage = ${pages?.sum} - rootpage WHERE ${twoIndexes}`);
    }
    expect(check(leads.path)).toMatch(/missing from index/);
    const { backupPath = "" } = await backups.runNow();
    expect([check(backupPath), check(leads.path)]).toEqual(["ok", "ok"]);
  });

  test.runIf(process.platform === "linux")(
    "on a full disk leaves the older snapshots as they are",
    async () => {
      const { backups, change, digests } = backedUpLeads();
      await backups.runNow();
      const before = digests();
      change();
      // The system cuts a write off at this size, as a full disk does.
      const limitFileSize = (bytes: number | "unlimited") =>
        execFileSync("prlimit", [`--pid=${process.pid}`, `--fsize=${bytes}:unlimited`]);
      limitFileSize(100_000);
      try {
        await expect(backups.runNow()).rejects.toThrow(/disk/);
      } finally {
        limitFileSize("unlimited");
      }
      expect(digests()).toEqual(before);
      expect(await backups.runNow()).toMatchObject({ status: "created" });
    },
  );
});

test.each([
  ["is missing", () => {}],
  ["is no database", (path: string) => writeFileSync(path, "Dear customer,".repeat(100))],
])(
  "while the file %s the scheduler waits ever longer, up to its interval, and tells of it once",
  async (_, prepare) => {
    const path = join(temporaryFolder(), "leads.sqlite");
    prepare(path);
    const quiet = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
    const tell = vi.fn();
    const scheduler = new LeadBackupScheduler(tell);
    onTestFinished(() => {
      scheduler.stop();
      vi.useRealTimers();
      quiet.mockRestore();
    });
    const untilWaiting = async () => {
      while (vi.getTimerCount() === 0) await new Promise(setImmediate);
    };

    scheduler.start(path);
    const minutes: number[] = [];
    while (minutes.length < 10) {
      await untilWaiting();
      const from = Date.now();
      scheduler.start(path);
      vi.advanceTimersToNextTimer();
      minutes.push((Date.now() - from) / 60_000);
    }
    expect(minutes).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 240, 240]);
    expect(tell).toHaveBeenCalledOnce();
    await untilWaiting();
    scheduler.stop();
    expect(vi.getTimerCount()).toBe(0);
  },
);
