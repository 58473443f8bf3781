import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import { toolInlineLabel } from "./toolLabels.ts";

/** What an answer's calls should have changed and have not, whatever the answer says of it. */
export function undoneLines({ termination, toolCalls = [] }: ChatAssistantMessage): string[] {
  const undone = toolCalls.filter(({ id }) => termination?.undone?.includes(id));
  return [...new Set(undone.map(({ name, input }) => toolInlineLabel(name, input, "error")))];
}
