import { rmSync } from "node:fs";
import { join } from "node:path";
import type { RunnerTestCase } from "vitest";
import { TestRunner } from "vitest";
import { runningHosts } from "./TestHost.ts";

const failures = join(import.meta.dirname, "..", "..", ".cache", "failures");

/** Of a test that has failed it keeps what the hosts show and have said, before the test's own hooks end them. */
export default class EvidenceRunner extends TestRunner {
  async onTaskFinished(test: RunnerTestCase): Promise<void> {
    if (test.result?.state !== "fail") return;
    const folder = join(
      failures,
      `${test.file.name} ${test.name}`.replace(/[^\p{L}\p{N}.]+/gu, "-").slice(0, 150),
    );
    rmSync(folder, { recursive: true, force: true });
    await Promise.all(
      [...runningHosts].map((host, index) => host.keepEvidence(join(folder, String(index + 1)))),
    );
    console.error(`What the program showed and said lies in ${folder}`);
  }
}
