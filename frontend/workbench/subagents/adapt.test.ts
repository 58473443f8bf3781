import { expect, test } from "vitest";
import type { SubagentRun } from "../../../shared/run.ts";
import type { SubagentTranscriptEvent } from "../../../shared/subagentTranscript.ts";
import { parseToolInput, SubagentTranscriptAdapter } from "./SubagentTranscriptAdapter.ts";

const adapt = (events: SubagentTranscriptEvent[], run: Partial<SubagentRun> = {}) =>
  SubagentTranscriptAdapter.adapt(
    { path: "", events, truncated: false },
    { key: "run", agent: "scout", status: "completed", ...run },
  );

test("the last words of an ended run are its answer, unless it ended at work", () => {
  const looking = { kind: "assistant", text: "Looking", model: "m1", timestamp: 1000 } as const;
  const call = { kind: "tool", name: "bash", status: "complete", output: "3", timestamp: 4000 } as const;
  const found = { kind: "assistant", text: "Three", timestamp: 9000 } as const;
  const notice = { kind: "notice", text: "slow", tone: "error", timestamp: 9500 } as const;

  const ended = adapt([looking, { kind: "user", text: "Go\non" }, call, found, notice]);
  expect(ended).toMatchObject({ finalText: "Three", model: "m1", startedAt: 1000, endedAt: 9500 });
  expect(ended.timelineParts.map((part) => ("content" in part ? part.content : part.toolCallId))).toEqual([
    "Looking",
    "> Go\n> on",
    "run:tool:2",
    "Three",
    "slow",
  ]);
  expect(ended.toolCalls).toMatchObject([{ id: "run:tool:2", result: "3", isExecuting: false }]);

  expect(adapt([looking, call])).toMatchObject({ finalText: undefined });
  const running = adapt([looking, found], { status: "delegated" });
  expect([running.finalText, running.endedAt]).toEqual([undefined, undefined]);
  expect(adapt([], { status: "running" }).timelineParts).toMatchObject([{ status: "streaming" }]);
});

test.each([
  [{ argsPayload: '{"path":"a"}' }, { path: "a" }],
  [{ argsPayload: "[1]" }, { value: [1] }],
  [{ argsPayload: '{"path":… payload truncated' }, { arguments: '{"path":… payload truncated' }],
  [{ args: "ls" }, { arguments: "ls" }],
  [{}, {}],
])("the arguments %j are shown as %j", (event, input) => {
  expect(parseToolInput(event)).toEqual(input);
});
