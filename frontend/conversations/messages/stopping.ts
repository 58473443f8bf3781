/*
 * Turns a running answer into one that ended by the user's hand. Active subagents are stopped
 * first, then the answer's own work, and last come the termination and the frozen durations.
 */
import type { ChatAssistantMessage, ChatToolCall } from "../../../shared/conversation.ts";
import {
  cancelMarker,
  frozenExecutionDuration,
  hasRunningArtifacts,
  markUserStopped,
  settled,
} from "./settling.ts";
import { withFinalText } from "./timeline.ts";

/** Ends an answer that the user stopped. What it had said so far stays as its content. */
export function stopAnswer(
  message: ChatAssistantMessage,
  stoppedAt: number,
  thinkingSince: number | null,
): ChatAssistantMessage {
  const halted = withStoppedSubagents(message);
  // A background subagent can outlast the answer that launched it. Then only the subagent runs
  // change, and the answer gets no termination or new duration.
  if (!hasRunningArtifacts(halted)) return halted;
  const { timestamp, executionDuration, thinking, thinkingDuration } = halted;
  // Durations already recorded are kept. Without a known start, thinking counts from `stoppedAt`
  // to `stoppedAt`, which gives the minimum of one second.
  return {
    ...markUserStopped(withFinalText(settled(halted, () => ({ result: cancelMarker(), isError: true })))),
    executionDuration: executionDuration ?? frozenExecutionDuration(timestamp, stoppedAt),
    ...(thinking && {
      thinkingDuration: thinkingDuration ?? frozenExecutionDuration(thinkingSince ?? stoppedAt, stoppedAt),
    }),
  };
}

/** Stopping a run also stops its subagents, including those that work in the background. */
function withStoppedSubagents(message: ChatAssistantMessage): ChatAssistantMessage {
  // A delegated run counts as active too.
  const isActive = (run: { status: string }) => run.status === "running" || run.status === "delegated";
  const launchedActive = (call: ChatToolCall) => call.subagentRuns?.some(isActive);
  if (!message.toolCalls?.some(launchedActive)) return message;
  return {
    ...message,
    toolCalls: message.toolCalls.map((call) => ({
      ...call,
      subagentRuns: call.subagentRuns?.map((run) =>
        isActive(run) ? { ...run, status: "stopped", currentTool: undefined, currentPath: undefined } : run,
      ),
    })),
  };
}
