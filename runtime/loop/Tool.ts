import type { ImagePart, TextPart, ToolCallPart, ToolResultMessage, Usage } from "../models/types.ts";
import type { InputSchema, ValueOf } from "./inputSchema.ts";
import type { Reach } from "./Reach.ts";

/** What a model may call. Calls run one after another. */
export interface Tool<Schema = Record<string, unknown>> {
  name: string;
  label?: string;
  description: string;
  parameters: Schema;
  executionMode?: "sequential";
  /** Asked before each call, with the input that the call will get. */
  reach(input: ValueOf<Schema>): Reach;
  /** Rejects with the reason when the call can't succeed, whoever allows it. Asked before the user is. */
  check?(input: ValueOf<Schema>): Promise<unknown>;
  /** It speaks for the conversation, or needs its page: no delegated run gets it. */
  isForParentOnly?: boolean;
  /** The message of what it throws reaches the model as it stands. */
  execute(
    callId: string,
    input: ValueOf<Schema>,
    signal: AbortSignal,
    progress: (partialResult: ToolResult) => void,
  ): Promise<ToolResult>;
}

/** Has the type checker read the input's type off the schema. */
export const defineTool = <const Schema extends InputSchema>(tool: Tool<Schema>): Tool => tool;

export interface ToolResult {
  content: (TextPart | ImagePart)[];
  /** Structured data for the program; no model sees it. */
  details?: unknown;
  isError?: boolean;
  /** For a tool whose reach can't tell: the call has changed something or reached somebody. */
  hasActed?: boolean;
  /** Where the copies lie of the files that the call has replaced or deleted. */
  copies?: string[];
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
