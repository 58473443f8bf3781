import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { accessSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { readDir } from "../../shared/api/files.ts";
import { listSchedules } from "../../shared/api/schedules.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";

let drive: ChildProcess;
let model: ModelServer;
let host: TestHost;
const folder = mkdtempSync(join(tmpdir(), "tavo-drive-"));

/** A file system whose server takes every call and answers none, as a network drive that has gone. */
const MOUNT = `
  exec 3<>/dev/fuse
  mount -i -t fuse -o fd=3,rootmode=40000,user_id=0,group_id=0 silent "$0" && echo mounted && exec sleep infinity`;

/** Only an administrator may mount one. */
function canMount(): boolean {
  try {
    accessSync("/dev/fuse");
    return process.getuid?.() === 0;
  } catch {
    return false;
  }
}

beforeAll(async () => {
  if (!canMount()) return;
  mkdirSync(folder, { recursive: true });
  drive = spawn("sh", ["-c", MOUNT, folder], { stdio: ["ignore", "pipe", "inherit"] });
  await new Promise((resolve) => drive.stdout?.once("data", resolve));
  model = await ModelServer.start();
  host = await TestHost.start();
});
afterAll(async () => {
  if (!drive) return;
  // Without its server the file system answers everything with a failure.
  drive.kill("SIGKILL");
  execFileSync("sh", ["-c", `umount --lazy "$0"`, folder]);
  await host.dispose();
  await model.stop();
});

test.runIf(canMount())("a drive that does not answer holds up only the chats that work there", async () => {
  const away = new ChatClient(host, model, { workspacePath: join(folder, "orders") });
  const explorer = Array.from({ length: 12 }, (_, number) =>
    host.call(readDir, { path: join(folder, `${number}`) }),
  );
  const failing = away.say("What is new?");
  model.play(["Good morning"]);
  const here = await new ChatClient(host, model).say("Hello");
  await here.end();
  expect(here.text).toBe("Good morning");

  const events = await (await failing).end();
  expect(events.at(-1)).toMatchObject({ type: "RUN_ERROR", message: expect.stringContaining(folder) });
  for (const answer of await Promise.all(explorer)) {
    expect(answer).toMatchObject({ success: false, error: { code: "files.unreachable" } });
  }
});

test.runIf(canMount())("a scheduled task whose folder lies there keeps no other from running", async () => {
  const task = { prompt: "Report", schedule: { frequency: "daily" }, status: "active", runs: [] };
  const tasks = {
    away: { ...task, id: "away", name: "Orders", workspacePath: join(folder, "reports") },
    here: { ...task, id: "here", name: "Mail", workspacePath: join(host.home, "reports") },
  };
  writeFileSync(join(host.dataDirectory, "scheduled-tasks.json"), JSON.stringify(tasks));
  const next = expect.any(Number);
  expect(await host.call(listSchedules, {})).toMatchObject({
    data: [
      { id: "away", nextRunAt: next },
      { id: "here", nextRunAt: next },
    ],
  });
});
