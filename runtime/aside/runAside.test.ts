/*
 * Checks with real threads, processes and SQLite files that work set aside can be ended, that its
 * locks go with it, and that its failures and time limits reach the caller. The worker scripts are
 * written to temporary folders. Files serve as messages between test and worker: one tells the
 * test that a statement is running, others tell a worker to take its next step.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { runAside } from "./runAside.ts";

/**
 * An absolute URL, already quoted as a string literal, because the generated scripts lie in
 * another folder and could not import by a relative path.
 */
const RUN_ASIDE = JSON.stringify(new URL("./runAside.ts", import.meta.url).href);

/** A child that takes the write lock of a file and never comes back from SQLite. */
function endlessStatement() {
  const folder = mkdtempSync(join(tmpdir(), "aside-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const [script, path, begun] = ["endless.mjs", "file.sqlite", "begun"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  // The order matters: the file `begun` appears only after the lock is taken, so whoever has seen
  // it can rely on the lock. In the query that follows, each row yields itself again, so it never
  // runs out of rows.
  writeFileSync(
    script,
    `import { writeFileSync } from "node:fs";
     import { DatabaseSync } from "node:sqlite";
     import { answerAside } from ${RUN_ASIDE};
     answerAside(({ path, begun }) => {
       const db = new DatabaseSync(path);
       db.exec("BEGIN IMMEDIATE");
       writeFileSync(begun, "");
       db.exec("WITH n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT count(*) FROM n");
     });`,
  );
  // Tries to take the same write lock, which fails while another connection holds it. Closing the
  // connection gives up a lock won here, so the probe leaves none behind.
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
  const running = runAside(script, input, { signal: stop.signal, inProcess: true });
  await hasBegun();
  expect(isLocked()).toBe(true);
  stop.abort(new Error("Stopped"));
  await expect(running).rejects.toThrow("Stopped");
  // Checked once, without polling: when `runAside` has rejected, the process must already be gone.
  expect(isLocked()).toBe(false);
});

test("an endless statement does not outlive a host that is killed", async () => {
  const { script, input, isLocked, hasBegun } = endlessStatement();
  const hostCode = `import { runAside } from ${RUN_ASIDE};
    await runAside(new URL(${JSON.stringify(script)}), ${JSON.stringify(input)}, { inProcess: true });`;
  // The host is a process of its own, so that it can be killed without the test runner.
  const host = spawn(process.execPath, ["--input-type=module", "-e", hostCode], { stdio: "ignore" });
  await hasBegun();
  // SIGKILL leaves the host no time for its "exit" handler, which would end the child. Only the
  // child's own watch on its parent remains.
  host.kill("SIGKILL");
  // Polled, because the watch looks only every 200 ms and nothing reports the child's end to this
  // test.
  await expect.poll(isLocked).toBe(false);
});

test("a failure in the child reaches the caller with its message", async () => {
  const { script, input } = endlessStatement();
  for (const inProcess of [true, false]) {
    // `input.path` is to be a file in this path, not a folder, so SQLite cannot open anything
    // below it. Thread and process are both tried, as they send their replies in different ways.
    await expect(runAside(script, { path: join(input.path, "nowhere") }, { inProcess })).rejects.toThrow(
      "unable to open database file",
    );
  }
});

test("work that goes on may take longer than its limit, and silence may not", async () => {
  const folder = mkdtempSync(join(tmpdir(), "aside-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const script = join(folder, "slow.mjs");
  writeFileSync(
    script,
    `import { existsSync } from "node:fs";
     import { setTimeout as delay } from "node:timers/promises";
     import { answerAside } from ${RUN_ASIDE};
     answerAside(async (steps, goesOn) => {
       for (const step of steps) {
         while (!existsSync(step)) await delay(5);
         goesOn();
       }
       if (steps.length === 0) for (;;);
       return "done";
     });`,
  );
  const limit = { ms: 1_500, message: "Too slow" };
  const steps = Array.from({ length: 6 }, (_, step) => join(folder, String(step)));
  // Time goes by between the steps alone, however long the machine is about them.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // Gives access to the timer that `runAside` creates for the limit, the first one set after this
  // line.
  const timers = vi.spyOn(globalThis, "setTimeout");
  const work = runAside(pathToFileURL(script), steps, { limit });
  // The spy still calls the real `refresh`, so it counts the signs of life while the limit
  // restarts.
  const toldToGoOn = vi.spyOn(timers.mock.results[0]?.value, "refresh");
  for (const [before, step] of steps.entries()) {
    // Six steps make 6,000 ms, four times the limit, but no more than 1,000 ms pass between two
    // refreshes.
    vi.advanceTimersByTime(1_000);
    writeFileSync(step, "");
    // `before` equals the number of refreshes before this step, so the loop ends once this step's
    // message has arrived. `setImmediate` is not faked and lets real events through.
    while (toldToGoOn.mock.calls.length === before) await setImmediate();
  }
  expect(await work).toBe("done");
  const silent = runAside(pathToFileURL(script), [], { limit });
  // Without steps the script spins forever and sends nothing, so the limit runs out after exactly
  // its 1,500 ms.
  vi.advanceTimersByTime(1_500);
  await expect(silent).rejects.toThrow("Too slow");
});
