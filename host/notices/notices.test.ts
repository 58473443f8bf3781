import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { CommandRegistry } from "../api/CommandRegistry.ts";
import { createNotices } from "./createNotices.ts";

let folder: string;
let commands: CommandRegistry;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-notices-"));
  start();
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

function start() {
  commands = new CommandRegistry();
  commands.add(createNotices(folder).commands ?? {});
}

test("the audit finds notices by time and kind, newest first, also after a restart", async () => {
  for (const [timestamp, type, decision] of [
    [10, "agent_error", "allow"],
    [30, "task_complete", "drop"],
    [20, "task_complete", "allow"],
  ]) {
    await commands.run("notice_audit_insert", { entry: { timestamp, type, decision } });
  }
  start();
  const times = async (filter: object) =>
    ((await commands.run("notice_audit_query", { ...filter })) as { timestamp: number }[]).map(
      ({ timestamp }) => timestamp,
    );
  expect(await times({})).toEqual([30, 20, 10]);
  expect(await times({ since: "", until: 0, limit: "2" })).toEqual([30, 20]);
  expect(await times({ since: 10, until: "20" })).toEqual([20, 10]);
  expect(await times({ noticeType: "task_complete", until: 29 })).toEqual([20]);
  expect(await commands.run("notice_audit_aggregate", {})).toEqual([
    ["allow", 2],
    ["drop", 1],
  ]);
});

test("a notice waits in the inbox until it is delivered or too old", async () => {
  const nothing = { pending: false, count: 0 };
  expect(await commands.run("notice_inbox_pending", {})).toEqual(nothing);
  const entry = { notice_id: "n1", expires_at: Date.now() + 60_000 };
  await commands.run("notice_inbox_insert", { entry });
  expect(await commands.run("notice_inbox_pending", {})).toEqual([entry]);
  expect(await commands.run("notice_inbox_pending", { now: entry.expires_at + 1 })).toEqual(nothing);
  await commands.run("notice_inbox_mark_delivered", { noticeId: "n1" });
  expect(await commands.run("notice_inbox_pending", {})).toEqual(nothing);
});
