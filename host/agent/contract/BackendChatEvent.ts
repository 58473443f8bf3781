import type { ImageBlock, ToolNoticeCard } from "../../../shared/conversation.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";
import type { FileEffect, MessageUsage, RunTerminationRecord, SubagentRun } from "../../../shared/run.ts";
import type {
  ApprovalSubject,
  BridgeRequest,
  ChannelPushRequest,
  RuntimeToolRequest,
} from "../../../shared/runEvents.ts";
import type { TodoSnapshot } from "../../../shared/todos.ts";

/** The run that an event belongs to. */
export interface RunIdentity {
  conversationId: string;
  messageId: string;
  loopId: string;
}

/** Set if the tool call starts subagents. `agentName` is the first of them. */
interface Delegation {
  kind?: "delegate";
  agentName?: string;
}

interface ToolStart extends Delegation {
  type: "tool_start";
  callId: string;
  name: string;
  input: Record<string, unknown>;
  startedAt: number;
  /** The name of the subagent that has made the call. */
  parentAgentName?: string | undefined;
  /** The call was already reported in an earlier response, which ended because the user had to be asked. */
  isResumed?: boolean;
}

interface ToolEnd extends Delegation {
  type: "tool_end";
  callId: string;
  name: string;
  result: string;
  isError: boolean;
  fileEffects?: FileEffect[];
  pictures?: ImageBlock[];
  noticeCard?: ToolNoticeCard | undefined;
  endedAt: number;
}

/** A tool call that waits for the user's decision. */
export interface ConfirmRequest {
  type: "confirm_request";
  confirmId: string;
  /** A new id for the question. It is not the id of the tool call that needs approval. */
  toolCallId: string;
  toolName: string;
  description: string;
  input: Record<string, unknown>;
  subject?: ApprovalSubject | undefined;
  /** As ISO 8601. Answers after this time don't count. */
  expiresAt: string;
  /** To be called with the user's decision, or without a value if nobody can answer. */
  resolve(approved?: boolean): void;
}

/** The events that a run reports to its client. The last ones are "termination", and then "error" or "done". */
export type BackendChatEvent =
  | ConfirmRequest
  | (RunIdentity &
      (
        | { type: "text_delta"; delta: string }
        | { type: "reasoning_delta"; delta: string }
        | ToolStart
        | ToolEnd
        | ({ type: "usage" } & MessageUsage)
        | {
            type: "steer_message";
            text: string;
            userMessageId?: string | undefined;
            failure?: RunTerminationRecord | undefined;
          }
        | { type: "subagent_runs"; callId: string; runs: SubagentRun[] }
        | { type: "todo_changed"; snapshot: TodoSnapshot }
        | { type: "todo_cleared" }
        | { type: "model_retry" }
        | { type: "context_summary"; isRunning: boolean }
        | { type: "memory_changed"; workspacePath?: string }
        | { type: "channel_push_request"; bridgeRequest: BridgeRequest<ChannelPushRequest> }
        | { type: "runtime_tool_request"; bridgeRequest: BridgeRequest<RuntimeToolRequest> }
        | { type: "termination"; record: RunTerminationRecord }
        | { type: "done" }
        | ({ type: "error" } & FailureReport)
      ));

export type EmitBackendChatEvent = (event: BackendChatEvent) => void;

export function identityOf({ conversationId, messageId, loopId }: RunIdentity): RunIdentity {
  return { conversationId, messageId, loopId };
}
