/*
 * Feeds made-up tool calls through `boardSteps` and then `percentDone`, to check the percentage
 * with and without a result.
 */
import { expect, test } from "vitest";
import type { ChatAssistantMessage } from "../../../../shared/conversation.ts";
import { boardSteps, percentDone } from "./boardSteps.ts";

test.each([
  ["done done doing pending pending", false, 40],
  ["done done done done done", false, 80],
  ["done done done done done", true, 100],
])("%s, with a result: %j, is %i %%", (statuses, hasResult, percent) => {
  const steps = statuses.split(" ").map((status) => ({ label: "Step", status }));
  const call = (input: object) => ({ name: "update_board_progress", input });
  // An empty report before the steps and another tool's call after them show that the last
  // matching report counts.
  const toolCalls = [call({ steps: [] }), call({ steps }), { name: "write", input: {} }];
  expect(percentDone(boardSteps({ toolCalls } as unknown as ChatAssistantMessage, hasResult))).toBe(percent);
});
