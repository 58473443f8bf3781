import type { SubagentRun } from "./run.ts";

/**
 * Names a subagent's transcript: by its file, by the subagent's session file, or by the run and the subagent's place in
 * it.
 */
export type SubagentTranscriptLocator = Pick<
  SubagentRun,
  "transcriptPath" | "sessionFile" | "runId" | "asyncDir" | "runIndex"
>;

export interface SubagentToolEvent {
  kind: "tool";
  toolCallId?: string;
  name: string;
  /** A short form of the arguments. */
  args?: string;
  /** The arguments as JSON text, unless they were cut. */
  argsPayload?: string;
  status: "running" | "complete" | "error";
  timestamp?: number;
  startedAt?: number;
  endedAt?: number;
  output?: string;
  outputTruncated?: boolean;
  error?: string;
}

/** Characters that could hide or reorder a text have been replaced, so every text here can be shown as it is. */
export type SubagentTranscriptEvent =
  | { kind: "assistant"; text: string; model?: string; timestamp?: number }
  | { kind: "user"; text: string; timestamp?: number }
  | { kind: "notice"; text: string; tone: "error"; timestamp?: number }
  | SubagentToolEvent;

export interface SubagentTranscript {
  path: string;
  events: SubagentTranscriptEvent[];
  /** The transcript has older records, which are left out here. */
  truncated: boolean;
  /** Tells the user what could not be read. */
  warning?: string;
  /** Set only when the locator has named a run, as are the times below. A run that was stopped has "error". */
  runStatus?: "running" | "completed" | "error";
  runStartedAt?: number;
  runEndedAt?: number;
  runDurationMs?: number;
}
