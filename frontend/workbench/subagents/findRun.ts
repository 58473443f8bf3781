import type { ChatConversation } from "../../../shared/conversation.ts";
import type { SubagentRun } from "../../../shared/run.ts";

interface Selection {
  conversationId: string;
  runKey: string;
}

/** The record of the selected run, as the conversation's messages hold it now. */
export function findRun(
  { conversations }: { conversations: Record<string, ChatConversation> },
  selection: Selection | null,
): SubagentRun | undefined {
  if (!selection) return undefined;
  return conversations[selection.conversationId]?.messages
    .flatMap((message) => (message.role === "assistant" ? (message.toolCalls ?? []) : []))
    .flatMap(({ subagentRuns = [] }) => subagentRuns)
    .findLast(({ key }) => key === selection.runKey);
}
