/*
 * Pins down three small pure functions or groups of them by example: which calls belong into the
 * subagent card, which state a set of calls has, and how an avatar becomes a picture's address.
 * The tables feed plain objects in, so no store, host or page is needed.
 */
import { expect, test } from "vitest";
import { isImageAvatar, resolveAgentAvatar } from "./agentAvatars.ts";
import {
  getSubagentActivityState,
  isSubagentActivity,
  type SubagentActivityItem,
} from "./subagentActivity.ts";

test.each([
  ["subagent_wait", {}, true],
  ["crm__Delegate_task", {}, true],
  ["assign", { agent_name: "Ann", task: "Call" }, true],
  ["assign", { agent: " ", task: "Call" }, false],
  ["save_agent", { agent: "Ann" }, false],
])("%s with %j belongs into the card: %s", (toolName, input, belongs) => {
  expect(isSubagentActivity({ toolName, input })).toBe(belongs);
});

// Rows that set two signals at once fix their precedence, for example a wish for a decision beats
// isError. "We know which tools sell" guards the word boundary, since "know" contains "no".
test.each<[Partial<SubagentActivityItem>, string]>([
  [{ isExecuting: true, result: "need_decision" }, "running"],
  [{ isError: true, result: "need_decision" }, "blocked"],
  [{ result: "需要您确认价格" }, "blocked"],
  [{ isError: true }, "failed"],
  [{ result: "I have no search tool" }, "failed"],
  [{ result: "We know which tools sell" }, "completed"],
  [{ isError: false, result: "There is no duty on hand tools" }, "completed"],
  [{ input: { agent: "scout" } }, "delegated"],
])("a call without rows, %j, is %s", (item, state) => {
  // With async set to false the base call is no background delegation. The last row replaces the
  // whole input, loses that field and so becomes "delegated".
  const call = { id: "a", toolName: "subagent", input: { agent: "scout", async: false }, isExecuting: false };
  expect(getSubagentActivityState([{ ...call, ...item }])).toBe(state);
});

test("an avatar's path is found beside the pages, whatever its characters", () => {
  expect(["😀", "外贸", "a/B.PNG?v=2", "/agent/x"].map(isImageAvatar)).toEqual([false, false, true, true]);
  expect(resolveAgentAvatar("/agent/报关 #1.png", "https://app.example/ui/assets/main.js")).toBe(
    "https://app.example/ui/agent/%E6%8A%A5%E5%85%B3%20%231.png",
  );
});
