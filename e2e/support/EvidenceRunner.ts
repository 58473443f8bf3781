import { rmSync } from "node:fs";
import { join } from "node:path";
import type { RunnerTask, RunnerTestCase, RunnerTestSuite } from "vitest";
import { TestRunner } from "vitest";
import { hostsInUse } from "./TestHost.ts";

const failures = join(import.meta.dirname, "..", "..", ".cache", "failures");

/** Of a test that has failed it keeps what the hosts show and have said, before the test's own hooks end them. */
export default class EvidenceRunner extends TestRunner {
  override async onBeforeRunSuite(suite: RunnerTestSuite): Promise<void> {
    await super.onBeforeRunSuite(suite);
    // The last one added runs first. At this time only what stands before the tests can have failed.
    TestRunner.getSuiteHooks(suite).afterAll.push(() => keepEvidence(suite));
  }

  onTaskFinished(test: RunnerTestCase): Promise<void> {
    return keepEvidence(test);
  }
}

async function keepEvidence(task: RunnerTask): Promise<void> {
  if (task.result?.state !== "fail") return;
  const folder = join(
    failures,
    `${task.file.name} ${task.name}`.replace(/[^\p{L}\p{N}.]+/gu, "-").slice(0, 150),
  );
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  const said = await Promise.all(
    [...hostsInUse].map((host, index) => host.keepEvidence(join(folder, String(index + 1)))),
  );
  console.error(`What the program showed and said lies in ${folder}`);
  if (!process.env.CI) return;
  // Nobody gets at the files of a build server, so their end is printed, as the failure's last cause.
  let error = task.result.errors?.[0];
  while (typeof error?.cause === "object") error = error.cause;
  if (error) error.cause = { name: "The program's last words", message: said.flat().join("\n"), stack: "" };
}
