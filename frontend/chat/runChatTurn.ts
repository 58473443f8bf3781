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
  options: Pick<BackendChatOptions, "isAnnouncedByCaller" | "origin">,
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
  // A message that was steered into the run has begun another answer, which may have stayed empty.
  const answer = answers.map((message) => answerOf(message).text.trim()).findLast(Boolean);
  if (!answer) return "silent";
  const calls = answers.flatMap(({ toolCalls = [] }) => toolCalls);
  return { answer, calls, undone: undoneLines(newest.termination, calls) };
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
