/*
 * Checks how timeline parts are grouped into batches, which words and icon a batch gets, and how
 * working time is counted and written. The batch cases go the whole way from plain calls through
 * `buildTimelineToolTree` to `batchStatus`, so they also pin down how parents are found. The
 * expected strings are English, which is why the language is set before the tests run and put back
 * to the system's afterwards.
 */
import { afterAll, expect, test } from "vitest";
import type { ChatToolCall, TimelinePart, TimelineToolPart } from "../../../shared/conversation.ts";
import { setLanguage } from "../../shell/i18n/language.ts";
import { batchStatus } from "./batchStatus.ts";
import { buildTimelineItems } from "./timelineItems.ts";
import { buildTimelineToolTree } from "./toolTree.ts";
import { calculateElapsedSeconds, formatDuration, msToNextSecond } from "./workDuration.ts";

setLanguage("en-US");
afterAll(() => setLanguage("system"));

const toolPart = (id: string): TimelineToolPart => ({ id, type: "tool", stepId: id, toolCallId: id });

test("any text between tool calls ends their batch, shown or not", () => {
  const text = (id: string, content: string, status: "completed" | "final" = "completed"): TimelinePart => ({
    id,
    type: "text",
    content,
    status,
  });
  // The blank text splits a and b from c without getting a row of its own, and the final text is
  // left out as well, so two batches and "2" remain.
  const parts = [
    toolPart("a"),
    toolPart("b"),
    text("1", "  "),
    toolPart("c"),
    text("2", "x"),
    text("3", "end", "final"),
  ];
  expect(buildTimelineItems(parts, new Map()).map(({ id }) => id)).toEqual([
    "tool-batch-a",
    "tool-batch-c",
    "2",
  ]);
});

type Call = Partial<ChatToolCall> & { id: string };
const running = { isExecuting: true };
const failed = { isError: true };
/**
 * The name alone makes this call a delegate, since `toolPart` gives its parts the type `tool`.
 */
const expert = { name: "tavo_delegate_x", agentName: "Ann" };

function statusOf(calls: Call[], situation = { isActive: false, isLatest: true }) {
  // The parts carry no parent, so nesting in these cases comes from `parentCallId` of the call.
  // `...call` stands last so that a case can override the defaults.
  const roots = buildTimelineToolTree(
    calls.map((call) => ({
      part: toolPart(call.id),
      toolCall: { name: "web_search", input: {}, isExecuting: false, ...call },
    })),
  );
  const { text, icon } = batchStatus(roots, situation);
  return [text, icon];
}

const active = { isActive: true, isLatest: true };

test.each([
  ["a finished call", [{ id: "a" }], undefined, "Completed: web search", "tools"],
  ["after the last call of a running turn", [{ id: "a" }], active, "Thinking", "thinking"],
  [
    "an answer below the calls",
    [{ id: "a" }, { id: "b" }],
    { ...active, isLatest: false },
    "Steps done: 2",
    "tools",
  ],
  [
    "two running calls",
    [
      { id: "a", ...running },
      { id: "b", ...running, name: "read" },
    ],
    active,
    "In progress: file read",
    "busy",
  ],
  [
    "failures below an expert",
    [
      { id: "a" },
      { id: "b" },
      { id: "x", ...expert },
      { id: "c", parentCallId: "x", ...failed },
      { id: "d", parentCallId: "x", ...failed },
    ],
    undefined,
    "Steps: 3, failed: 2",
    "failed",
  ],
  [
    "an expert at work",
    [
      { id: "x", ...expert, ...running },
      { id: "c", parentCallId: "x", ...running, input: { query: "steel" } },
    ],
    active,
    "Ann is working, tool calls so far: 1, Search steel",
    "busy",
  ],
  [
    "an expert in the background",
    [{ id: "x", ...expert }],
    { ...active, isLatest: false },
    "Handed to Ann, waiting for the result",
    "busy",
  ],
  [
    "two experts",
    [
      { id: "x", ...expert },
      { id: "y", ...expert, ...failed },
    ],
    undefined,
    "2 experts finished, 1 with problems",
    "failed",
  ],
  [
    "a call that names itself as its parent",
    [{ id: "a", parentCallId: "a" }],
    undefined,
    "Completed: web search",
    "tools",
  ],
] as [string, Call[], typeof active | undefined, string, string][])(
  "%s",
  (_, calls, situation, text, icon) => {
    expect(statusOf(calls, situation)).toEqual([text, icon]);
  },
);

test("the clock counts whole seconds while the turn runs, and keeps what was recorded", () => {
  const started = { startedAt: 1000, isActive: true };
  expect(calculateElapsedSeconds(started, 2500)).toBe(1);
  // An ended turn rounds 1.5 seconds to 2, where the running one above cuts them to 1.
  expect(calculateElapsedSeconds({ ...started, isActive: false, endedAt: 2500 }, 9000)).toBe(2);
  // A recorded zero is a known duration, not a missing one.
  expect(calculateElapsedSeconds({ isActive: false, durationSeconds: 0 }, 9000)).toBe(0);
  expect(calculateElapsedSeconds({ isActive: true }, 9000)).toBeNull();
  // 200 ms into a second leave 800, plus 24; at 950 ms the sum is 74, and the lower limit of 120
  // applies.
  expect([msToNextSecond(0, 3200), msToNextSecond(0, 3950)]).toEqual([824, 120]);
  // Rounding comes before the split into minutes, so 59.5 becomes 60 and shows as 1 min 0 s, not
  // as 60 s.
  expect([59.4, 59.5, 3725].map(formatDuration)).toEqual(["59 s", "1 min 0 s", "62 min 5 s"]);
});
