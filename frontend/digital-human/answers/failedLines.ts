import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import { unsentLines } from "../../conversations/messages/unsentLines.ts";
import { undoneLines } from "../../messages/tools/undoneLines.ts";

/** What the run was to do and has not done, whatever its answer says of it. */
export function failedLines({ termination, toolCalls = [] }: ChatAssistantMessage): string[] {
  // Whoever has stopped it knows that it is not finished.
  if (termination?.reason === "user_stop") return [];
  return [...unsentLines(toolCalls), ...undoneLines(termination, toolCalls)];
}
