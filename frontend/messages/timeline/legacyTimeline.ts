/*
 * Turns the nested steps of a message into a flat list of timeline parts, each parent directly
 * before its children, which point back to it through `parentToolCallId`.
 */
import type { LegacyExecutionStep, TimelinePart } from "../../../shared/conversation.ts";

/** Makes a timeline for messages that were stored by earlier versions, which had none. */
export function executionStepsToTimeline(
  steps: readonly LegacyExecutionStep[],
  parentToolCallId?: string,
): TimelinePart[] {
  return steps.flatMap((step): TimelinePart[] => {
    const { type, detail = "", agentName, childSteps = [] } = step;
    // The prefix is for the part's own id alone; children are linked by the bare `step.id`.
    const id = `legacy-${step.id}`;
    if (type === "thinking") return [];
    if (type === "commentary") {
      return detail.trim() ? [{ id, type: "text", content: detail, status: "completed" }] : [];
    }
    return [
      {
        id,
        type: type === "delegate" ? "delegate" : "tool",
        stepId: step.id,
        toolCallId: step.id,
        agentName,
        parentToolCallId,
      },
      ...executionStepsToTimeline(childSteps, step.id),
    ];
  });
}
