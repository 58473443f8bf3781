/*
 * Polls the transcripts of subagent runs and writes their ends into the chat store. One round asks
 * for all runs at once, and the next is scheduled only after every answer has settled, so rounds
 * never overlap. The loop goes on until the component unmounts, the conversation changes or no
 * runs are left.
 */
import { useEffect, useEffectEvent } from "react";
import type { SubagentRun } from "../../../shared/run.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { readSubagentTranscript } from "../../shell/desktopBridge/subagents.ts";
import { isAtWork } from "./subagentActivity.ts";

const ASK_EVERY_MS = 3000;

/** Asks the host every few seconds how these runs ended, since no event stream reports it, and stores the answer. */
export function useRunEnds(conversationId: string | undefined, runs: readonly SubagentRun[]): void {
  const hasRuns = runs.length > 0;
  // The effect event sees the latest runs without being a dependency, so a new array does not
  // restart the loop. With allSettled, one transcript that cannot be read does not end the
  // polling.
  const askAll = useEffectEvent((id: string) => Promise.allSettled(runs.map((run) => askForEnd(id, run))));
  useEffect(() => {
    if (!conversationId || !hasRuns) return;
    let timer: number | undefined;
    let isShown = true;
    const ask = async () => {
      await askAll(conversationId);
      // Clean-up may happen during the await, when there is no new timer to clear yet. The flag
      // keeps the loop from starting again.
      if (isShown) timer = window.setTimeout(ask, ASK_EVERY_MS);
    };
    void ask();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [conversationId, hasRuns]);
}

async function askForEnd(
  conversationId: string,
  { key, runId, asyncDir, runIndex }: SubagentRun,
): Promise<void> {
  // Both values are needed to find the transcript.
  if (!runId || !asyncDir) return;
  const transcript = await readSubagentTranscript(conversationId, { runId, asyncDir, runIndex });
  const { runStatus, runDurationMs, events, path } = transcript;
  if (!runStatus || runStatus === "running") return;
  const last = events.at(-1);
  // Spread over the old row below, so the undefined fields matter: they wipe the current tool and
  // path, and any earlier error.
  const end: Partial<SubagentRun> = {
    status: runStatus,
    error: last?.kind === "notice" ? last.text : undefined,
    durationMs: runDurationMs,
    transcriptPath: path,
    currentTool: undefined,
    currentPath: undefined,
  };
  // A run that already has an end keeps it: a stop or a wait that has stored one meanwhile knows more than the
  // transcript.
  const isOpenRow = (run: SubagentRun) => run.key === key && run.runId === runId && isAtWork(run);
  // Read after the await, so that the rows are those of this moment and not those from when the
  // question was asked.
  const { conversations, updateToolCallSubagentRuns } = useChatStore.getState();
  for (const message of conversations[conversationId]?.messages ?? []) {
    const call =
      message.role === "assistant" && message.toolCalls?.find((each) => each.subagentRuns?.some(isOpenRow));
    if (!call) continue;
    const runs = (call.subagentRuns ?? []).map((run) => (isOpenRow(run) ? { ...run, ...end } : run));
    updateToolCallSubagentRuns(conversationId, message.id, call.id, runs);
  }
}
