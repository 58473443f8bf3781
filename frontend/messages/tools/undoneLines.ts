import type { ChatAssistantMessage, ChatToolCall } from "../../../shared/conversation.ts";
import { documentOfScript } from "../../../shared/documentOfScript.ts";
import { toolInlineLabel } from "./toolLabels.ts";

/** What an answer's calls should have changed and have not, whatever the answer says of it. */
export function undoneLines({ termination, toolCalls = [] }: ChatAssistantMessage): string[] {
  const undone = toolCalls.filter(({ id }) => termination?.undone?.includes(id));
  return [...new Set(undone.map(lineOf))];
}

function lineOf({ name, input }: ChatToolCall): string {
  // The text of a script says nothing to the user.
  const path = typeof input?.command === "string" && documentOfScript(input.command);
  return path ? toolInlineLabel("edit", { path }, "error") : toolInlineLabel(name, input, "error");
}
