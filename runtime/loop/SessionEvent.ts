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
 * The events of a session, in the order in which listeners get them. User messages are only those that the user has
 * written. A message that was sent into a running turn appears when the model takes it in.
 */
export type SessionEvent =
  /** `turn`: the id of the turn that the message begins, if it was sent into a running turn. */
  | { type: "message_start"; message: Message; turn?: string | undefined }
  | { type: "message_update"; assistantMessageEvent: AnswerDelta }
  | { type: "message_end"; message: Message }
  | ({ type: "tool_execution_start" } & ToolCallIdentity)
  | ({ type: "tool_execution_update"; partialResult: ToolResult } & ToolCallIdentity)
  /**
   * Follows every start event, even if the call was refused or stopped. `hasRun` tells whether the tool has run at all.
   */
  | ({
      type: "tool_execution_end";
      reach: Reach;
      result: ToolResult;
      isError: boolean;
      hasRun: boolean;
    } & ToolCallIdentity)
  /** The model has not answered, and will be asked again after a pause. */
  | { type: "retry" }
  /**
   * Older messages are being replaced by a summary, which takes one or more requests to the model. A second event with
   * `isRunning: false` follows at the end.
   */
  | { type: "compaction"; isRunning: boolean }
  /** The last event of a prompt. From now on the session accepts the next one. */
  | { type: "idle" };
