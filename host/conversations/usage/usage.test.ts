import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ConversationFolders } from "../ConversationFolders.ts";
import { RuntimeSessionUsageService, type SessionStatistics } from "./RuntimeSessionUsageService.ts";
import { RuntimeUsageHistoryService } from "./RuntimeUsageHistoryService.ts";

let home: string;
let folders: ConversationFolders;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-usage-"));
  folders = new ConversationFolders(home);
});
afterEach(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

const day = (date: number) => new Date(2026, 0, date, 0, 30).getTime();
const usage = (input: number, output: number) => ({
  input,
  output,
  cacheRead: 1,
  cacheWrite: 2,
  cost: { total: 0.5 },
});
const message = (id: string, role: string, model: string | undefined, timestamp: unknown, used: object) => ({
  id,
  type: "message",
  timestamp,
  message: { role, model, usage: used },
});

/** Writes a session file, the later the number the newer. */
function session(conversationId: string, number: number, entries: unknown[]): void {
  const folder = folders.agentSession(conversationId);
  mkdirSync(folder, { recursive: true });
  const path = join(folder, `${number}.jsonl`);
  writeFileSync(
    path,
    entries.map((entry) => (typeof entry === "string" ? entry : JSON.stringify(entry))).join("\n"),
  );
  utimesSync(path, number, number);
}

test("the history counts every entry once, by the user's day, conversation and model", async () => {
  const answer = message("1", "assistant", "m", day(2), usage(10, 5));
  session("a", 1, [answer, message("2", "toolResult", "m", new Date(day(2)).toISOString(), usage(1, 1))]);
  session("a", 2, [
    answer,
    '{"type":"message","usage" damaged',
    { id: "3", type: "compaction", timestamp: day(1), usage: usage(7, 0) },
    message("4", "user", "m", day(1), usage(9, 9)),
    message("5", "assistant", "m", day(1), { input: 0, output: 0 }),
    message("6", "assistant", "m", "no date", usage(1, 1)),
  ]);
  session("b", 1, [message("7", "assistant", "k", day(2), usage(3, 0))]);
  const history = await new RuntimeUsageHistoryService(folders).listDailyRecords();
  const row = (
    conversationId: string,
    model: string,
    requests: number,
    input: number,
    output: number,
    times = 1,
  ) => ({
    usageSchemaVersion: 2,
    conversationId,
    model,
    requests,
    inputTokens: input,
    outputTokens: output,
    cacheReadTokens: times,
    cacheCreationTokens: 2 * times,
  });
  expect(history).toEqual([
    { date: "2026-01-01", entries: [row("a", "会话整理", 0, 7, 0)] },
    { date: "2026-01-02", entries: [row("b", "k", 1, 3, 0), row("a", "m", 1, 11, 6, 2)] },
  ]);
});

test("a session's usage outlives a restart, and is counted again when its file is lost", async () => {
  session("c", 1, [message("1", "assistant", "m", day(1), usage(100, 100))]);
  session(
    "c",
    2,
    [2, 3].map((id) => message(`${id}`, "assistant", "m", day(1), usage(10, 5))),
  );
  const counted = {
    tokens: { input: 20, output: 10, cacheRead: 2, cacheWrite: 4, total: 36 },
    cost: 1,
    context: null,
  };
  expect(await new RuntimeSessionUsageService(folders).getOrLoad("c")).toEqual(counted);

  const live: SessionStatistics = {
    getSessionStats: () => ({ tokens: { input: 5, output: 1, total: 0 }, cost: { total: 2 } }),
    getContextUsage: () => ({ tokens: 50, contextWindow: 100, percent: Number.NaN }),
  };
  const snapshot = await new RuntimeSessionUsageService(folders).captureAndPersist("c", live);
  expect(snapshot).toEqual({
    tokens: { input: 5, output: 1, cacheRead: 0, cacheWrite: 0, total: 6 },
    cost: 2,
    context: { tokens: 50, contextWindow: 100, percent: null },
  });
  expect(await new RuntimeSessionUsageService(folders).getOrLoad("c")).toEqual(snapshot);
  writeFileSync(join(folders.agentSession("c"), "usage.json"), "{");
  expect(await new RuntimeSessionUsageService(folders).getOrLoad("c")).toEqual(counted);
  expect(await new RuntimeSessionUsageService(folders).getOrLoad("none")).toBeNull();
});
