import { expect, test } from "vitest";
import type { RunOrigin } from "../../../shared/RunOrigin.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { withTaskInstructions } from "../../../shared/scheduledPrompt.ts";
import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import type { ScheduledTaskService } from "../../schedules/ScheduledTaskService.ts";
import { createAutomationTools } from "./automationTools.ts";

const TASK: RunOrigin = { kind: "task", author: "user", mailsFound: false };

test.each<[string, string, string, RunOrigin?]>([
  ["Sum up the new mails", "Payment check", "refused"],
  ["Task: sum up the new mails", "Payment check", "refused"],
  ["Tell me when the container has arrived, then stop", "Container", "done"],
  ["Once all is paid, stop the payment check", "Payment check", "done"],
  ["每周清理已经过期的定时任务", "Payment check", "done"],
  ["Stop it", "Payment check", "done", { kind: "user" }],
  ["Stop it", "Payment check", "done", { kind: "channel", speaker: "owner", name: "Li" }],
])("a run that is told %j and pauses %j: %s", async (told, name, outcome, origin = TASK) => {
  const changed: string[] = [];
  const tasks = [
    { id: "1", name: "Container", runs: [{ conversationId: "present" }] },
    { id: "2", name: "Payment check", runs: [{ conversationId: "other" }] },
  ];
  const service = { list: async () => tasks, update: async (id: string) => changed.push(id) };
  const content = origin === TASK ? withTaskInstructions(told) : told;
  const context = {
    rights: rightsOf(origin),
    request: { conversationId: "present" },
    readMessages: async () => [{ role: "user", content, origin }],
  };
  const [tool] = createAutomationTools(
    context as unknown as BackendToolContext,
    service as unknown as ScheduledTaskService,
    {} as never,
  );
  const { signal } = new AbortController();
  const answer = tool?.execute({ action: "pause", task_id: name }, signal).catch(() => {});
  expect([await answer, changed.length]).toEqual(
    outcome === "done" ? [expect.stringContaining("已暂停"), 1] : [undefined, 0],
  );
});
