import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { answerOf } from "../../messages/group/answerOf.ts";
import type { BackendChatOptions } from "../../run/BackendChatOptions.ts";
import { runBackendChat, waitForBackendChatIdle } from "../../run/backendChat.ts";
import { RunRefusedError } from "../../run/RunRefusedError.ts";

/** "stopped": somebody has ended the run, or the program is about to quit. */
export type TurnOutcome = { answer: string } | "silent" | "stopped";

/** Runs one turn in a chat's conversation and gives what it has said. Fails with what went wrong. */
export async function runChatTurn(
  conversationId: string,
  text: string,
  workspacePath: string | null,
  options: Pick<
    BackendChatOptions,
    "isAnnouncedByCaller" | "isFromOthers" | "isFromStranger" | "mailsOnlyNamed"
  > = {},
): Promise<TurnOutcome> {
  let loopId: string | undefined;
  const onRunStarted = () => {
    loopId = useChatStore.getState().conversations[conversationId]?.messages.at(-1)?.loopId;
  };
  // The user may be working in this very conversation.
  const run = { ...options, isUnattended: true, workspacePath, onRunStarted };
  while (!(await isTaken(runBackendChat(conversationId, text, run)))) {
    await waitForBackendChatIdle(conversationId);
  }
  const { messages = [] } = useChatStore.getState().conversations[conversationId] ?? {};
  const answers = messages.filter((message) => message.role === "assistant" && message.loopId === loopId);
  const newest = answers.at(-1);
  if (loopId === undefined || newest?.role !== "assistant" || newest.termination?.reason === "user_stop") {
    return "stopped";
  }
  // A message that was steered into the run has begun another answer, which may have stayed empty.
  const texts = answers.map((message) => (message.role === "assistant" ? answerOf(message).text.trim() : ""));
  const answer = texts.findLast(Boolean);
  return answer ? { answer } : "silent";
}

async function isTaken(run: Promise<void>): Promise<boolean> {
  try {
    await run;
    return true;
  } catch (error) {
    if (!(error instanceof RunRefusedError) || error.reason === "not-ready") throw error;
    return error.reason === "stopped";
  }
}
