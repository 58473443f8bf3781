import { expect, test } from "vitest";
import type { ChatAssistantMessage, TimelinePart } from "../../../shared/conversation.ts";
import { answerOf, toolCallsOf } from "./answerOf.ts";

const text = (id: string, content: string, status: "streaming" | "completed" | "final"): TimelinePart => ({
  id,
  type: "text",
  content,
  status,
});
const tool: TimelinePart = { id: "tool", type: "tool", stepId: "call", toolCallId: "call" };

function message(changes: Partial<ChatAssistantMessage>): ChatAssistantMessage {
  return { id: "m", role: "assistant", content: "", timestamp: 1, ...changes };
}

test.each<[string, Partial<ChatAssistantMessage>, string, string[]]>([
  ["being written", { timeline: [tool, text("1", "Half", "streaming")] }, "Half", ["tool"]],
  [
    "finished",
    { content: "All", timeline: [text("1", "First", "completed"), tool, text("2", "All", "final")] },
    "All",
    ["1", "tool"],
  ],
  ["followed by a tool call", { timeline: [text("1", "Let me see", "completed"), tool] }, "", ["1", "tool"]],
  ["cut off by a crash", { timeline: [tool, text("1", "Half", "completed")] }, "Half", ["tool"]],
  [
    "a failure after a few words",
    { content: "No key", timeline: [text("1", "Half", "completed")] },
    "No key",
    ["1"],
  ],
  [
    "without a timeline",
    { content: "Old", toolCalls: [{ id: "call", name: "read", input: {}, isExecuting: false }] },
    "Old",
    ["call"],
  ],
  [
    "from before there were timelines",
    {
      content: "Old",
      executionSteps: [
        {
          id: "a",
          type: "thinking",
          status: "completed",
          childSteps: [{ id: "b", type: "tool", status: "completed" }],
        },
        {
          id: "c",
          type: "delegate",
          status: "completed",
          childSteps: [{ id: "d", type: "tool", status: "completed" }],
        },
      ],
    },
    "Old",
    ["legacy-c", "legacy-d"],
  ],
])("an answer %s", (_, changes, answer, work) => {
  const drawn = answerOf(message(changes));
  expect([drawn.text, drawn.work.map(({ id }) => id)]).toEqual([answer, work]);
});

test("hidden calls are shown nowhere", () => {
  const hidden = message({
    toolCalls: [{ id: "call", name: "read", input: {}, isExecuting: false, hidden: true }],
    timeline: [tool],
  });
  expect([toolCallsOf(hidden), answerOf(hidden).work]).toEqual([[], []]);
});
