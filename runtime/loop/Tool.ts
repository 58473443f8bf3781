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
  /** What a call with this input will touch. Asked before each call. */
  reach(input: ValueOf<Schema>): Reach;
  /** Rejects with the reason if the call cannot succeed, even with permission. Runs before the user is asked. */
  check?(input: ValueOf<Schema>): Promise<unknown>;
  /** Subagents do not get this tool, because it acts for the whole conversation or needs its page. */
  isForParentOnly?: boolean;
  /** If this throws, the model gets the message of the error word for word. */
  execute(
    callId: string,
    input: ValueOf<Schema>,
    signal: AbortSignal,
    progress: (partialResult: ToolResult) => void,
  ): Promise<ToolResult>;
}

/** Lets TypeScript derive the type of a tool's input from its schema. */
export const defineTool = <const Schema extends InputSchema>(tool: Tool<Schema>): Tool => tool;

export interface ToolResult {
  content: (TextPart | ImagePart)[];
  /** Structured data for the program; no model sees it. */
  details?: unknown;
  isError?: boolean;
  /** Set by tools whose `reach` cannot tell beforehand: the call has changed something or reached somebody. */
  hasActed?: boolean;
  /** The paths of copies that were made of files before the call replaced or deleted them. */
  copies?: string[];
  /** The tokens that subagents of the call have used, and the model that they ran on. */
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
