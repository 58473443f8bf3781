/*
 * Runs real child processes to check that `runInChild` frees a database lock even when SQLite
 * never returns. A generated script takes the lock, leaves a marker file and starts a query
 * without end; the tests wait for the marker, end the child or its host, then probe the lock from
 * a second connection. The last test makes the same script fail on opening instead.
 */
import { spawn } from "node:child_process";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/leadFixtures.ts";
import { runInChild } from "./childWork.ts";

const CHILD_WORK = JSON.stringify(new URL("./childWork.ts", import.meta.url).href);

/** A child that takes the write lock of a file and never comes back from SQLite. */
function endlessStatement() {
  const folder = temporaryFolder();
  const [script, path, begun] = ["endless.mjs", "file.sqlite", "begun"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  // The marker is written after BEGIN IMMEDIATE, so once it exists the lock is held. The recursive
  // query keeps feeding its single row back to itself, so the count never finishes.
  writeFileSync(
    script,
    `import { writeFileSync } from "node:fs";
     import { DatabaseSync } from "node:sqlite";
     import { answerParent } from ${CHILD_WORK};
     answerParent(({ path, begun }) => {
       const db = new DatabaseSync(path);
       db.exec("BEGIN IMMEDIATE");
       writeFileSync(begun, "");
       db.exec("WITH n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT count(*) FROM n");
     });`,
  );
  // Any error counts as locked. If BEGIN succeeds, closing the connection drops that transaction,
  // so probing leaves no lock behind.
  const isLocked = () => {
    const db = new DatabaseSync(path);
    try {
      db.exec("BEGIN IMMEDIATE");
      return false;
    } catch {
      return true;
    } finally {
      db.close();
    }
  };
  const hasBegun = () => expect.poll(() => existsSync(begun)).toBe(true);
  return { script: pathToFileURL(script), input: { path, begun }, isLocked, hasBegun };
}

test("an endless statement ends at the signal, and its lock with it", async () => {
  const { script, input, isLocked, hasBegun } = endlessStatement();
  const stop = new AbortController();
  const running = runInChild(script, input, stop.signal);
  await hasBegun();
  expect(isLocked()).toBe(true);
  stop.abort(new Error("Stopped"));
  await expect(running).rejects.toThrow("Stopped");
  // Needs no polling, because `runInChild` settles only after the child has closed.
  expect(isLocked()).toBe(false);
});

test("an endless statement does not outlive a host that is killed", async () => {
  const { script, input, isLocked, hasBegun } = endlessStatement();
  const hostCode = `import { runInChild } from ${CHILD_WORK};
    await runInChild(new URL(${JSON.stringify(script)}), ${JSON.stringify(input)});`;
  const host = spawn(process.execPath, ["--input-type=module", "-e", hostCode], { stdio: "ignore" });
  await hasBegun();
  host.kill("SIGKILL");
  // Nobody awaits the orphaned child here, and its watcher looks for the parent only every 200 ms,
  // so the lock goes a little later.
  await expect.poll(isLocked).toBe(false);
});

test("a failure in the child reaches the caller with its message", async () => {
  const { script, input } = endlessStatement();
  // The parent folder `file.sqlite` was never created in this test, so SQLite cannot open a file
  // below it.
  await expect(runInChild(script, { path: join(input.path, "nowhere") })).rejects.toThrow(
    "unable to open database file",
  );
});
