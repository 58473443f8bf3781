// Measures listing 100 unchanged scheduled tasks with 20 runs each, beside one write of the file that stores them.
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ProjectRegistryRepository } from "../host/conversations/projects/ProjectRegistryRepository.ts";
import { ScheduledTaskService } from "../host/schedules/ScheduledTaskService.ts";
import { ScheduledTaskWorkspaceProvisioner } from "../host/schedules/ScheduledTaskWorkspaceProvisioner.ts";
import { replaceFile } from "../runtime/files/atomicFile.ts";
import type { ScheduledTaskRun } from "../shared/schedule.ts";
import { compare } from "./support/compare.ts";

const home = await mkdtemp(join(tmpdir(), "tavo-bench-schedules-"));
const file = join(home, "scheduled-tasks.json");
const projects = new ProjectRegistryRepository(join(home, "projects.json"));
const tasks = new ScheduledTaskService({
  file,
  workspaces: new ScheduledTaskWorkspaceProvisioner(projects, home),
  isConversationRunning: () => false,
});

/**
 * The runs of one task, newest first and an hour apart, each 90 seconds long. The run at place 2
 * started two hours before `now`, and the last one 19 hours before. `now` is read once, so that
 * the distances are exact.
 */
function runsOf(task: number): ScheduledTaskRun[] {
  const now = Date.now();
  return Array.from({ length: 20 }, (_, place) => ({
    id: crypto.randomUUID(),
    scheduledTaskId: `task-${task}`,
    conversationId: crypto.randomUUID(),
    startedAt: now - place * 3_600_000,
    completedAt: now - place * 3_600_000 + 90_000,
    status: "completed",
  }));
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

try {
  // Creates the tasks one after another, because all of them are stored in the same file. The
  // result is 100 tasks with 2,000 runs.
  for (let number = 0; number < 100; number++) {
    await tasks.create({
      name: `询盘日报 ${number}`,
      prompt: "读取今天所有邮箱的新询盘，按国家和产品分类，列出需要今天回复的客户。",
      schedule: { frequency: "daily", time: { hour: 9, minute: 0 } },
      runs: runsOf(number),
      totalRuns: 20,
    });
  }
  // Read after the last task was created, so the baseline writes as much text as the full store
  // has. Reading it is not part of the measured time.
  const text = readFileSync(file, "utf8");
  await compare({
    name: "listing 100 unchanged tasks",
    atMost: 2,
    rounds: 25,
    product: () => timeOf(() => tasks.list()),
    // Writes to a copy. The tasks' own file has to stay as it is, or the listing would no longer
    // be one of unchanged tasks.
    baseline: () => timeOf(() => replaceFile(join(home, "copy.json"), text)),
  });
} finally {
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
}
