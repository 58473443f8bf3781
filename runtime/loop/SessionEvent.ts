import type { Message, StreamEvent } from "../models/types.ts";
import type { Reach } from "./Reach.ts";
import type { ToolResult } from "./Tool.ts";

export type AnswerDelta = Extract<StreamEvent, { type: "text_delta" | "thinking_delta" }>;

interface ToolCallIdentity {
  toolCallId: string;
  toolName: string;
  args: unknown;
}

export type ToolCallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/**
 * What listeners of a session hear, in order. User messages are those that the user wrote, nothing else; one sent
 * into a running turn starts when the model takes it in.
 */
export type SessionEvent =
  /** `turn`: with which id the message was sent into the running turn, if with any. */
  | { type: "message_start"; message: Message; turn?: string | undefined }
  | { type: "message_update"; assistantMessageEvent: AnswerDelta }
  | { type: "message_end"; message: Message }
  | ({ type: "tool_execution_start" } & ToolCallIdentity)
  | ({ type: "tool_execution_update"; partialResult: ToolResult } & ToolCallIdentity)
  /** Follows every start, also of a call that was refused or stopped; the tool of such a one may never have run. */
  | ({
      type: "tool_execution_end";
      reach: Reach;
      result: ToolResult;
      isError: boolean;
      hasRun: boolean;
    } & ToolCallIdentity)
  /** The model has not answered, and will be asked again after a pause. */
  | { type: "retry" }
  /** Older messages give way to a summary, which takes one or several calls of the model; then it has ended. */
  | { type: "compaction"; isRunning: boolean }
  /** The last event of a prompt: the session takes the next one. */
  | { type: "idle" };
