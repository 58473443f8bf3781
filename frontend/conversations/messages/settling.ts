/*
 * Brings a message that shows work in progress to rest, by returning changed copies and leaving
 * the message it was given as it was. One check decides whether anything is still running, and
 * `settled` then ends tool calls, streamed text and execution steps together. The caller supplies
 * what an unfinished call receives, so the same pass serves a crash, a stop by the user and a
 * plain ending.
 */
import type {
  ChatAssistantMessage,
  ChatMessage,
  ChatToolCall,
  LegacyExecutionStep,
  TimelinePart,
  TimelineTextPart,
} from "../../../shared/conversation.ts";
import { getI18n } from "../../shell/i18n/language.ts";

/** The result of a tool call that was cut short. */
export function cancelMarker(): string {
  return `[${getI18n().common.canceled}]`;
}

function isTextPart(part: TimelinePart | undefined): part is TimelineTextPart {
  return part?.type === "thinking" || part?.type === "text" || part?.type === "commentary";
}

export function isStreamingPart(part: TimelinePart | undefined): part is TimelineTextPart {
  return isTextPart(part) && part.status === "streaming";
}

/** The message still shows work in progress. */
export function hasRunningArtifacts(message: ChatMessage): boolean {
  // The flag counts for a message of any role; the checks further down concern assistant messages.
  if (message.isStreaming) return true;
  if (message.role !== "assistant") return false;
  return Boolean(
    message.toolCalls?.some((call) => call.isExecuting) ||
      message.timeline?.some(isStreamingPart) ||
      message.executionSteps?.some((step) => step.status === "running"),
  );
}

/** Ends the work that a message shows, without saying how it ended. */
export function settleRunArtifacts<Message extends ChatMessage>(message: Message): Message {
  // With nothing running, the caller gets the same object back, not a copy.
  return hasRunningArtifacts(message) ? settled(message, () => ({})) : message;
}

/** Ends the work that a message shows. An unfinished tool call gets the members that `endOf` returns. */
export function settled<Message extends ChatMessage>(
  message: Message,
  endOf: (call: ChatToolCall) => Partial<ChatToolCall>,
): Message {
  const ended = { ...message, isStreaming: false };
  if (message.role !== "assistant") return ended;
  const { toolCalls, timeline, executionSteps } = message;
  // A list that the message lacks is left out, not added as undefined. What `endOf` returns is
  // spread last, so it wins over the call's own members, while finished calls keep their object.
  return {
    ...ended,
    ...(toolCalls && {
      toolCalls: toolCalls.map((call) =>
        call.isExecuting ? { ...call, isExecuting: false, ...endOf(call) } : call,
      ),
    }),
    ...(timeline && { timeline: timeline.map(completedPart) }),
    ...(executionSteps && { executionSteps: sanitizeExecutionSnapshots(executionSteps) }),
  };
}

export function completedPart(part: TimelinePart): TimelinePart {
  return isStreamingPart(part) ? { ...part, status: "completed" } : part;
}

function sanitizeExecutionSnapshots(steps: LegacyExecutionStep[]): LegacyExecutionStep[] {
  // An error stays an error; any other status becomes completed, at each depth of child steps.
  return steps.map((step) => ({
    ...step,
    status: step.status === "error" ? "error" : "completed",
    ...(step.childSteps && { childSteps: sanitizeExecutionSnapshots(step.childSteps) }),
  }));
}

export function markUserStopped(message: ChatAssistantMessage): ChatAssistantMessage {
  // A second stop keeps the first one's time. A termination with another reason is replaced.
  if (message.termination?.reason === "user_stop") return message;
  return {
    ...message,
    termination: { reason: "user_stop", source: "user", finishReason: "aborted", at: Date.now() },
  };
}

/** Whole seconds between two times, at least one. */
export function frozenExecutionDuration(startedAt: number, endedAt: number): number {
  // 2600 ms gives 3; 400 ms rounds to 0 and is raised to 1, as is an end before the start.
  return Math.max(1, Math.round((endedAt - startedAt) / 1000));
}
