import type { ChatToolCall } from "../../../shared/conversation.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { toolInlineLabel } from "./toolLabels.ts";

/** What a run's calls should have changed and have not, whatever its answers say of it. */
export function undoneLines(
  termination: RunTerminationRecord | undefined,
  calls: readonly ChatToolCall[],
): string[] {
  // A mail has a card of its own.
  const undone = calls.filter(({ id, noticeCard }) => termination?.undone?.includes(id) && !noticeCard);
  return [...new Set(undone.map(({ name, input }) => toolInlineLabel(name, input, "error")))];
}
