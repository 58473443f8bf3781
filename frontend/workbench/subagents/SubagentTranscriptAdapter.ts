import type { ChatToolCall, TimelinePart } from "../../../shared/conversation.ts";
import type { SubagentRun } from "../../../shared/run.ts";
import type {
  SubagentToolEvent,
  SubagentTranscript,
  SubagentTranscriptEvent,
} from "../../../shared/subagentTranscript.ts";
import { isAtWork } from "../../messages/subagents/subagentActivity.ts";

/** A subagent's run in the form of a turn of the chat, so that the same views can draw it. */
export interface AdaptedRun {
  timelineParts: TimelinePart[];
  toolCalls: ChatToolCall[];
  finalText?: string;
  model?: string;
  startedAt: number;
  /** Absent while the run is going on. */
  endedAt?: number;
}

export const SubagentTranscriptAdapter = {
  adapt(transcript: SubagentTranscript, run: SubagentRun): AdaptedRun {
    const { events } = transcript;
    const isActive = isAtWork(run);
    const last = events.findLast(({ kind }) => kind !== "notice");
    const answer = !isActive && last?.kind === "assistant" ? last : undefined;
    const timelineParts = events.map((event, index) =>
      partOf(event, run.key, index, event === answer ? "final" : "completed"),
    );
    if (isActive && events.length === 0) {
      timelineParts.push({ id: `${run.key}:waiting`, type: "commentary", content: "", status: "streaming" });
    }
    return {
      timelineParts,
      toolCalls: events.flatMap((event, index) =>
        event.kind === "tool" ? toolCallOf(event, run.key, index) : [],
      ),
      finalText: answer?.text,
      model: events.flatMap((event) => (event.kind === "assistant" && event.model) || []).at(-1) ?? run.model,
      ...timesOf(transcript, run, isActive),
    };
  },
};

function partOf(
  event: SubagentTranscriptEvent,
  runKey: string,
  index: number,
  status: "completed" | "final",
): TimelinePart {
  const id = `${runKey}:transcript:${index}`;
  switch (event.kind) {
    case "tool": {
      const toolCallId = toolCallIdOf(event, runKey, index);
      return { id, type: "tool", stepId: toolCallId, toolCallId };
    }
    case "assistant":
      return { id, type: status === "final" ? "text" : "commentary", content: event.text, status };
    case "user":
      return { id, type: "commentary", content: `> ${event.text.replaceAll("\n", "\n> ")}`, status };
    case "notice":
      return { id, type: "commentary", content: event.text, status };
  }
}

function toolCallIdOf({ toolCallId }: SubagentToolEvent, runKey: string, index: number): string {
  return toolCallId ?? `${runKey}:tool:${index}`;
}

function toolCallOf(event: SubagentToolEvent, runKey: string, index: number): ChatToolCall {
  return {
    id: toolCallIdOf(event, runKey, index),
    name: event.name,
    input: parseToolInput(event),
    result: event.error || event.output || undefined,
    isExecuting: event.status === "running",
    isError: event.status === "error",
    startTime: event.startedAt ?? event.timestamp,
    endTime: event.endedAt,
  };
}

/** The input of a tool call as a record. Anything other than a JSON object becomes the only value of one. */
export function parseToolInput({
  argsPayload,
  args,
}: Pick<SubagentToolEvent, "argsPayload" | "args">): Record<string, unknown> {
  if (!argsPayload) return args ? { arguments: args } : {};
  try {
    const value: unknown = JSON.parse(argsPayload);
    const isRecordOfArguments = typeof value === "object" && value !== null && !Array.isArray(value);
    return isRecordOfArguments ? (value as Record<string, unknown>) : { value };
  } catch {
    return { arguments: argsPayload };
  }
}

function timesOf(
  { events, runStartedAt, runEndedAt, runDurationMs }: SubagentTranscript,
  run: SubagentRun,
  isActive: boolean,
): Pick<AdaptedRun, "startedAt" | "endedAt"> {
  const stamps = events.flatMap(({ timestamp }) => timestamp ?? []);
  const duration = Math.max(0, runDurationMs ?? run.durationMs ?? 0);
  const startedAt = runStartedAt ?? (stamps.length > 0 ? Math.min(...stamps) : Date.now() - duration);
  if (isActive) return { startedAt };
  return { startedAt, endedAt: runEndedAt ?? Math.max(startedAt + duration, ...stamps) };
}
