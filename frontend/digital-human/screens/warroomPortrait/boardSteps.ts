import type { ChatAssistantMessage } from "../../../../shared/conversation.ts";

const TOOL = "update_board_progress";

export interface BoardStep {
  label: string;
  status: "done" | "doing" | "pending";
}

/** The steps of the task, as the agent has last reported them. The last one is done only when there is a result. */
export function boardSteps({ toolCalls = [] }: ChatAssistantMessage, hasResult: boolean): BoardStep[] {
  const told = toolCalls.findLast(({ name }) => name === TOOL)?.input?.steps;
  if (!Array.isArray(told)) return [];
  const steps = told.map((step): BoardStep => {
    const { label, status } = Object(step);
    return {
      label: String(label ?? ""),
      status: status === "done" || status === "doing" ? status : "pending",
    };
  });
  const last = steps.at(-1);
  if (last?.status === "done" && !hasResult) last.status = "doing";
  return steps;
}

export function percentDone(steps: readonly BoardStep[]): number {
  if (steps.length === 0) return 0;
  return Math.round((steps.filter(({ status }) => status === "done").length * 100) / steps.length);
}
