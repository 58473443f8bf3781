import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { expect, test, vi } from "vitest";
import { lacks } from "../../e2e/support/systemPackages.ts";
import { sqlite3, TestLeads, temporaryFolder } from "./testing/leadFixtures.ts";
import { writeVersion5File } from "./testing/writeVersion5File.ts";

// Each test starts many processes, one after another.
vi.setConfig({ testTimeout: 180_000 });

const WRITER = fileURLToPath(new URL("./testing/endlessWriter.child.ts", import.meta.url));

/**
 * Kills a writer at some moment of this step, and gives the last step it began. Unless the step's length is given,
 * the writer does it once undisturbed, which tells how long it takes on this machine just now.
 */
async function killDuring(step: string, path: string, name: string, stepMs?: number): Promise<string[]> {
  const writer = spawn(process.execPath, [WRITER, path, name], { stdio: ["ignore", "pipe", "inherit"] });
  let [last, lastAt, lengthMs] = ["", 0, stepMs];
  let killing: NodeJS.Timeout | undefined;
  createInterface(writer.stdout).on("line", (line) => {
    if (last.startsWith(step)) lengthMs ??= performance.now() - lastAt;
    [last, lastAt] = [line, performance.now()];
    if (!line.startsWith(step) || lengthMs === undefined) return;
    killing ??= setTimeout(() => writer.kill("SIGKILL"), Math.random() * lengthMs);
  });
  const [code] = await once(writer, "close");
  expect(killing && code, "ended by the kill alone").toBeNull();
  return last.split(" ");
}

function expectSound(leads: TestLeads): void {
  expect(
    sqlite3(leads.path, "PRAGMA integrity_check; PRAGMA foreign_key_check; PRAGMA user_version"),
  ).toMatch(/^ok\s+9$/);
  const { db } = leads.database;
  expect([
    db.count("discovery_runs WHERE status = 'running'"),
    db.count("lead_search_tasks WHERE status = 'running'"),
  ]).toEqual([0, 0]);
  expect([db.count("company_search_fts"), db.count("channel_search_fts")]).toEqual([
    db.count("companies"),
    db.count("entity_channels"),
  ]);
}

test.skipIf(lacks("sqlite3"))(
  "a kill during ingest, trash or purge loses nothing acknowledged and leaves nothing half done",
  async () => {
    const path = join(temporaryFolder(), "leads.sqlite");
    /** Companies, those of them in the trash, their contacts and their channels: before the step, and after it. */
    const outcomes: Record<string, string[]> = {
      ingest: ["0 0 0 0", "100 0 100 100"],
      trash: ["100 0 100 100", "100 100 100 100"],
      purge: ["100 100 100 100", "0 0 0 0"],
    };
    const leftBehind = new Map<string, string>();
    for (let kill = 0; kill < 9; kill++) {
      const aim = Object.keys(outcomes)[kill % 3] as string;
      const [step = "", tag = ""] = await killDuring(aim, path, `k${kill}`);
      const leads = new TestLeads(path);
      expectSound(leads);
      const stateOf = (prefix: string) =>
        leads
          .rows(
            `SELECT count(*), count(deleted_at), total(contact_count),
             total((SELECT count(*) FROM entity_channels WHERE company_id = c.id))
           FROM companies c WHERE name LIKE ?`,
            `${prefix}%`,
          )[0]
          ?.join(" ") ?? "";
      expect(outcomes[step], `killed in ${step}`).toContain(stateOf(tag));
      // Every earlier round of this writer was purged, and what earlier writers left is as they left it.
      leftBehind.set(`k${kill}`, stateOf(tag));
      expect([...leftBehind.keys()].map(stateOf)).toEqual([...leftBehind.values()]);
      // The next open is then alone with what the crash left.
      leads.close();
    }
  },
);

test.skipIf(lacks("sqlite3"))(
  "a first open that is killed goes on at the next, to the same result",
  async () => {
    const folder = temporaryFolder();
    const old = writeVersion5File(
      folder,
      `WITH n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 1500)
     INSERT INTO companies (id, public_id, name, lifecycle_status)
       SELECT i, i, 'Old ' || i, iif(i % 3, 'candidate', 'archived') FROM n;
     INSERT INTO source_records (run_id, record_index, source_channel, company_id, observed_at, payload_json)
       SELECT 1, id, 'map', id, 1, json_object('Email', id || '@old.de', 'City', 'Bonn') FROM companies WHERE id >= 10`,
    );
    const copyOfOld = (name: string) => {
      copyFileSync(old, join(folder, name));
      return join(folder, name);
    };
    const contents = (leads: TestLeads) => [
      leads.database.queryCompanies({ query: "old.de", region: "Bonn" }).total,
      leads.rows(
        "SELECT task_key, title, company_count FROM lead_search_tasks WHERE task_key NOT LIKE 'standalone:%'",
      ),
      leads.rows("SELECT affected_companies FROM lead_cleanup_jobs WHERE public_id LIKE 'legacy-%'"),
    ];
    const began = performance.now();
    const undisturbed = new TestLeads(copyOfOld("whole.sqlite"));
    const openMs = performance.now() - began;
    expect(contents(undisturbed)[0]).toBe(994);

    for (let kill = 0; kill < 4; kill++) {
      const path = copyOfOld(`killed-${kill}.sqlite`);
      await killDuring("open", path, "k", openMs);
      const leads = new TestLeads(path);
      expectSound(leads);
      expect(contents(leads)).toEqual(contents(undisturbed));
    }
    const fresh = join(folder, "new.sqlite");
    await killDuring("open", fresh, "k", 20);
    expectSound(new TestLeads(fresh));
  },
);
