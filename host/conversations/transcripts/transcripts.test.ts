import { appendFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { ConversationFolders } from "../ConversationFolders.ts";
import { safeTerminalText } from "./displaySafeText.ts";
import { SubagentTranscriptService } from "./SubagentTranscriptService.ts";

const data = mkdtempSync(join(tmpdir(), "tavo-test-"));
const folders = new ConversationFolders(data);
const service = new SubagentTranscriptService(folders);
afterAll(() => rmSync(data, { recursive: true, maxRetries: 5 }));

const own = (name: string) => join(folders.agentSession("mine"), name);
const said = (role: string, text: string) => ({ recordType: "message", role, text });
const read = (transcriptPath: string) => service.readForRun("mine", { transcriptPath });

function write(path: string, ...records: unknown[]): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, records.map((record) => `${JSON.stringify(record)}\n`).join(""));
  return path;
}

const foreign = write(join(folders.agentSession("other"), "t.jsonl"), said("assistant", "A secret"));

test("a growing transcript is followed: without its task, and without a line that is half written", async () => {
  const path = write(own("growing.jsonl"), said("user", "The task"), said("assistant", "First"), "no record");
  const next = JSON.stringify(said("user", "Go on"));
  appendFileSync(path, next.slice(0, 20));
  expect(await read(path)).toMatchObject({
    events: [{ kind: "assistant", text: "First" }],
    warning: "Skipped 1 malformed transcript record.",
  });
  appendFileSync(path, next.slice(20));
  expect((await read(path)).events).toMatchObject([{ text: "First" }, { kind: "user", text: "Go on" }]);
  expect(await read(own("not-yet.jsonl"))).toEqual({
    path: own("not-yet.jsonl"),
    events: [],
    truncated: false,
  });
});

test("a tool's start, end and result make one event, and the result decides", async () => {
  const start = { recordType: "tool_start", toolName: "bash", ts: 1 };
  const path = write(
    own("tools.jsonl"),
    { ...start, toolCallId: "a", argsPayload: JSON.stringify({ command: "ls\u202e" }) },
    { ...start, toolCallId: "b" },
    ...["a", "b"].map((toolCallId) => ({ recordType: "tool_end", toolCallId, isError: true, ts: 2 })),
    { ...said("toolResult", "\nNo such file\nat all"), toolCallId: "a", isError: true, ts: 3 },
    { ...said("toolResult", "a\n[Showing lines 1-1 of 9]"), toolCallId: "b" },
    start,
    start,
    { recordType: "message", message: { role: "tool_result", toolName: "bash", content: "later" } },
  );
  expect((await read(path)).events).toMatchObject([
    {
      status: "error",
      startedAt: 1,
      endedAt: 2,
      error: "No such file",
      argsPayload: '{"command":"ls[U+202E]"}',
    },
    { status: "complete", outputTruncated: true },
    { status: "running" },
    { status: "complete", output: "later" },
  ]);
});

test.each([
  { count: 300, length: 10, shown: 240 },
  { count: 30, length: 100_000, shown: 20 },
])("of $count records of $length characters the last $shown are read", async ({ count, length, shown }) => {
  const records = Array.from({ length: count }, (_, index) => said("user", `${index}`.padEnd(length)));
  const { events, truncated, warning } = await read(write(own(`long-${count}.jsonl`), ...records));
  expect({ shown: events.length, truncated, warning }).toEqual({
    shown,
    truncated: true,
    warning: undefined,
  });
  expect(events.at(-1)).toMatchObject({ text: records.at(-1)?.text });
});

test.each([
  ["a\u001b[2Jb\u202e", "a[U+001B][2Jb[U+202E]"],
  ["one\r\ntwo\rthree\tfour", "one\ntwo[U+000D]three\tfour"],
  ["报价 😀 \ud83d \u{f0001}\uffff", "报价 😀 [U+D83D] [U+F0001][U+FFFF]"],
  ["\u0001\u0002\u0003\u0004 short", "[binary content omitted]"],
  ["PK\u0000", "[binary content omitted]"],
])("%j is shown as %j", (text, shown) => {
  expect(safeTerminalText(text)).toBe(shown);
});

test("nothing comes from another conversation, by its path or through a link", async () => {
  await service.readForRun("other", { transcriptPath: foreign });
  mkdirSync(own(""), { recursive: true });
  symlinkSync(foreign, own("link.jsonl"));
  symlinkSync(dirname(foreign), own("folder"), "junction");
  const refusals = [
    [foreign, "Transcript is outside trusted roots"],
    [`${own("")}/../../../other/outputs/agent-session/t.jsonl`, "Transcript is outside trusted roots"],
    [own("link.jsonl"), "Transcript preview refused a symlink"],
    [own("folder/t.jsonl"), "Transcript resolves outside trusted roots"],
  ] as const;
  for (const [path, reason] of refusals) {
    expect(await read(path)).toMatchObject({ events: [], warning: `${reason}: ${path}` });
  }
});

const step = { transcriptPath: write(own("run.jsonl"), said("assistant", "Mine")), status: "running" };
const running = {
  runId: "run",
  sessionId: own("parent.jsonl"),
  state: "running",
  pid: process.ppid,
  steps: [step],
};

test.each([
  ["at work in another process", {}, "running", 1],
  ["stopped", { steps: [{ ...step, status: "stopped" }] }, "error", 1],
  [
    "of an earlier process with our id",
    { pid: process.pid, startedAt: performance.timeOrigin - 1 },
    "error",
    1,
  ],
  ["from before the computer's start", { startedAt: 1 }, "error", 1],
  ["of another conversation", { sessionId: foreign }, undefined, 0],
  ["of another run", { runId: "another" }, undefined, 0],
  ["that names a foreign transcript", { steps: [{ ...step, transcriptPath: foreign }] }, "running", 0],
])("a status %s", async (_, change, runStatus, eventCount) => {
  const asyncDir = join(folders.subagentRuns, "async-subagent-runs", "run");
  write(join(asyncDir, "status.json"), { ...running, startedAt: Date.now(), ...change });
  const transcript = await service.readForRun("mine", { runId: "run", asyncDir });
  expect([transcript.runStatus, transcript.events.length]).toEqual([runStatus, eventCount]);
});

test("a status outside the folder of runs is not read", async () => {
  const asyncDir = dirname(
    write(join(data, "async-subagent-runs", "planted", "status.json"), { ...running, runId: "planted" }),
  );
  expect((await service.readForRun("mine", { runId: "planted", asyncDir })).runStatus).toBeUndefined();
});
