import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import { unsentLines } from "../../conversations/messages/unsentLines.ts";
import { undoneLines } from "../../messages/tools/undoneLines.ts";

/** What the agent should have done but has not, even if its answer says otherwise. */
export function failedLines({ termination, toolCalls = [] }: ChatAssistantMessage): string[] {
  // A user who has stopped the run knows that it is not finished.
  if (termination?.reason === "user_stop") return [];
  return [...unsentLines(toolCalls), ...undoneLines(termination, toolCalls)];
}
