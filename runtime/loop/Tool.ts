import type { ImagePart, TextPart, ToolCallPart, ToolResultMessage, Usage } from "../models/types.ts";
import type { Reach } from "./Reach.ts";

/** What a model may call. Calls run one after another. */
export interface Tool {
  name: string;
  label?: string;
  description: string;
  /** JSON schema of the input. */
  parameters: Record<string, unknown>;
  executionMode?: "sequential";
  /** The tool checks its input itself: it gets whatever the model wrote, even a list or a text. */
  checksInput?: boolean;
  /** Brings the input into its final form before anybody judges it. */
  prepareInput?(input: Record<string, unknown>): Record<string, unknown>;
  /** Asked before each call, with the input that the call will get. */
  reach(input: unknown): Reach;
  /** It speaks for the conversation, or needs its page: no delegated run gets it. */
  isForParentOnly?: boolean;
  /** The message of what it throws reaches the model as it stands. */
  execute(
    callId: string,
    input: unknown,
    signal: AbortSignal,
    progress: (partialResult: ToolResult) => void,
  ): Promise<ToolResult>;
}

export interface ToolResult {
  content: (TextPart | ImagePart)[];
  /** Structured data for the program; no model sees it. */
  details?: unknown;
  isError?: boolean;
  /** What child runs of the call used, with the model they ran on. */
  usage?: Usage;
  model?: string;
}

export function textResult(text: string, details?: unknown): ToolResult {
  return { content: [{ type: "text", text }], details };
}

export function errorResult(text: string): ToolResult {
  return { ...textResult(text), isError: true };
}

export function toolResultMessage(
  { id, name }: Pick<ToolCallPart, "id" | "name">,
  { isError = false, ...result }: ToolResult,
): ToolResultMessage {
  return { role: "toolResult", toolCallId: id, toolName: name, ...result, isError, timestamp: Date.now() };
}
