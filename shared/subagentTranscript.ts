import type { SubagentRun } from "./run.ts";

/** Names a transcript by its file, by the child's session file, or as a step of a run. */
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

/** Every text in it is safe to show. */
export type SubagentTranscriptEvent =
  | { kind: "assistant"; text: string; model?: string; timestamp?: number }
  | { kind: "user"; text: string; timestamp?: number }
  | { kind: "notice"; text: string; tone: "error"; timestamp?: number }
  | SubagentToolEvent;

export interface SubagentTranscript {
  path: string;
  events: SubagentTranscriptEvent[];
  /** There are older records than these. */
  truncated: boolean;
  /** What was refused or skipped. */
  warning?: string;
  /** With the times below, only where the locator has named a run. A stopped one reads "error". */
  runStatus?: "running" | "completed" | "error";
  runStartedAt?: number;
  runEndedAt?: number;
  runDurationMs?: number;
}
