import type { ChatAssistantMessage, ChatToolCall } from "../../shared/conversation.ts";
import { answerOf } from "../messages/group/answerOf.ts";
import { undoneLines } from "../messages/tools/undoneLines.ts";
import type { BackendChatOptions } from "../run/BackendChatOptions.ts";
import { runBackendChat, waitForBackendChatIdle } from "../run/backendChat.ts";
import { RunRefusedError } from "../run/RunRefusedError.ts";

/** "stopped": somebody has ended the run, or the program is about to quit. */
export type TurnOutcome = { answer: string; calls: ChatToolCall[]; undone: string[] } | "silent" | "stopped";

/** Runs one turn in a chat's conversation and gives what it has said. Fails with what went wrong. */
export async function runChatTurn(
  conversationId: string,
  text: string,
  workspacePath: string | null,
  options: Pick<BackendChatOptions, "isAnnouncedByCaller" | "origin" | "beforeModel" | "onRunStarted">,
): Promise<TurnOutcome> {
  // When the user has a run in this conversation himself, the turn waits for its end.
  const run = { ...options, workspacePath };
  for (;;) {
    const answers = await answersOf(runBackendChat(conversationId, text, run));
    if (answers) return outcomeOf(answers);
    await waitForBackendChatIdle(conversationId);
  }
}

function outcomeOf(answers: ChatAssistantMessage[]): TurnOutcome {
  const newest = answers.at(-1);
  if (!newest || newest.termination?.reason === "user_stop") return "stopped";
  // A message that came meanwhile begins another answer. What stands before it counts where the agent had finished.
  const finished = answers.filter((message) => message === newest || endsInText(message));
  const answer = finished.flatMap((message) => answerOf(message).text.trim() || []).join("\n\n");
  if (!answer) return "silent";
  const calls = answers.flatMap(({ toolCalls = [] }) => toolCalls);
  return { answer, calls, undone: undoneLines(newest.termination, calls) };
}

function endsInText({ timeline }: ChatAssistantMessage): boolean {
  const type = timeline?.at(-1)?.type;
  return type === "text" || type === "commentary";
}

/** Nothing while the conversation has another run. */
async function answersOf(run: Promise<ChatAssistantMessage[]>): Promise<ChatAssistantMessage[] | undefined> {
  try {
    return await run;
  } catch (error) {
    if (!(error instanceof RunRefusedError) || error.reason === "not-ready") throw error;
    return error.reason === "stopped" ? [] : undefined;
  }
}
