import type { ImageBlock, ToolNoticeCard } from "./conversation.ts";
import type { McpServerConfig } from "./mcp.ts";
import type { FileEffect, MessageUsage, RunTerminationRecord, SubagentRun } from "./run.ts";
import type { TodoSnapshot } from "./todos.ts";

/** Names of the run stream's CUSTOM events. */
export const TavoAgUiCustomEventName = {
  USAGE: "tavo.usage",
  MODEL_RETRY: "tavo.model.retry",
  CONTEXT_SUMMARY: "tavo.context.summary",
  STEER_MESSAGE: "tavo.steer.message",
  RUN_TERMINATION: "tavo.run.termination",
  MEMORY_CHANGED: "tavo.memory.changed",
  TODO_CHANGED: "tavo.todo.changed",
  TODO_CLEARED: "tavo.todo.cleared",
  SUBAGENT_RUNS: "tavo.subagent.runs",
  RUNTIME_TOOL_REQUEST: "tavo.runtime.tool.request",
  CHANNEL_PUSH_REQUEST: "tavo.channel.push.request",
} as const;

export interface UsageEventValue extends MessageUsage {
  /** How the context's tokens are divided, if the run reports it. It is stored as it comes. */
  contextBreakdown?: unknown;
}

/** The `value` of each CUSTOM event. */
interface CustomEventValues {
  [TavoAgUiCustomEventName.USAGE]: UsageEventValue;
  /** The model has not answered, and is asked again. */
  [TavoAgUiCustomEventName.MODEL_RETRY]: object;
  /** The older part of a long conversation is summed up before the model goes on. */
  [TavoAgUiCustomEventName.CONTEXT_SUMMARY]: { isRunning: boolean };
  /**
   * The model now reads a message that the user has sent into the running turn. `failure` tells how the answer before
   * it broke off, if it did. `userMessageId` is set for a message that waited in the queue.
   */
  [TavoAgUiCustomEventName.STEER_MESSAGE]: {
    text: string;
    userMessageId?: string | undefined;
    failure?: RunTerminationRecord | undefined;
  };
  [TavoAgUiCustomEventName.RUN_TERMINATION]: RunTerminationRecord;
  [TavoAgUiCustomEventName.MEMORY_CHANGED]: { workspacePath?: string };
  [TavoAgUiCustomEventName.TODO_CHANGED]: TodoSnapshot;
  [TavoAgUiCustomEventName.TODO_CLEARED]: { conversationId: string };
  /** The progress of all subagents that a tool call has launched. It replaces what was sent for this call before. */
  [TavoAgUiCustomEventName.SUBAGENT_RUNS]: { callId: string; runs: SubagentRun[] };
  [TavoAgUiCustomEventName.RUNTIME_TOOL_REQUEST]: BridgeRequest<RuntimeToolRequest>;
  [TavoAgUiCustomEventName.CHANNEL_PUSH_REQUEST]: BridgeRequest<ChannelPushRequest>;
}

export type TavoAgUiCustomEvent = {
  [Name in keyof CustomEventValues]: { name: Name; value: CustomEventValues[Name] };
}[keyof CustomEventValues];

/** Tells whether a tool call launches subagents, and whether a subagent has made it. */
interface ToolCallOrigin {
  /** Set when the call launches subagents; `agentName` is then the first of them. */
  kind?: "delegate";
  agentName?: string;
  /** Set for a call that a subagent makes: the id of the call that launched this subagent. */
  parentCallId?: string;
  parentAgentName?: string;
}

/** What the event TOOL_CALL_START carries as `rawEvent.tavo`. */
export interface ToolCallStartMetadata extends ToolCallOrigin {
  input: Record<string, unknown>;
  startedAt: number;
}

/** What the event TOOL_CALL_RESULT carries as `rawEvent.tavo`. */
export interface ToolCallResultMetadata extends ToolCallOrigin {
  toolCallName: string;
  isError: boolean;
  fileEffects?: FileEffect[];
  /** The pictures that the tool has returned, each with the path of its file. */
  pictures?: ImageBlock[];
  /** The card that the chat shows for a failed call. A successful call has its card in its result. */
  noticeCard?: ToolNoticeCard;
  endedAt: number;
}

/** Ends a run's response while a tool call waits for the user's approval. */
export interface ToolApprovalInterrupt {
  id: string;
  reason: "tool_call";
  /** What the user is asked to approve. */
  message: string;
  /** An id of the question itself, and not of the tool call that is to be approved. */
  toolCallId: string;
  /** The JSON schema of the answer, which is a `ToolApprovalDecision`. */
  responseSchema: Record<string, unknown>;
  /** Until when the user can decide, in ISO 8601. A later decision doesn't count. */
  expiresAt: string;
  metadata: { toolName: string; input: Record<string, unknown>; subject?: ApprovalSubject };
}

/** Stands among the recipients of a mail for everybody whom the agent will find during a task. */
export const WHOM_IT_FINDS = "*";

/** What an approval is about, where the page has words of its own for it. */
export type ApprovalSubject =
  | { kind: "command"; command: string }
  | { kind: "skill-removal"; name: string }
  /**
   * Mails to people whom the user has not written to before (`newPeople`). He sees all mails that the answer wants to
   * send, each with its full text. With `isOutreach`, these people may have had mails from him, but none from this
   * chat.
   */
  | { kind: "mails"; newPeople: string[]; isOutreach?: boolean; mails: AskedMail[] }
  /** The agent wants to create a scheduled task that will write mails to these people. */
  | { kind: "task-mail"; task: string; recipients: string[] }
  | { kind: "signature"; text: string }
  | { kind: "reply-address"; address: string };

export interface AskedMail {
  /** All recipients, also those in Cc and Bcc. */
  recipients: string[];
  subject: string;
  text: string;
  /** Absolute paths, each with the beginning of the file's text. */
  attachments: { path: string; opening?: string }[];
  /** The mail goes to several companies at once, whose people would see each other's addresses. */
  isShared?: boolean;
}

/** The `payload` with which the page resumes the run. */
export interface ToolApprovalDecision {
  approved: boolean;
}

/** Something that a tool asks the page to do. The answer comes back with the same `requestId`. */
export interface BridgeRequest<Request> {
  requestId: string;
  request: Request;
}

/**
 * A request by which a tool asks the page for something. In an "mcp_server" request the members come from the model, so
 * the page checks them.
 */
export type RuntimeToolRequest =
  | { kind: "health" }
  | ({
      kind: "mcp_server";
      action: "list" | "add" | "remove" | "enable" | "disable" | "test";
    } & Partial<Omit<McpServerConfig, "enabled" | "internal">>);

export interface RuntimeToolResult {
  success: boolean;
  message: string;
  data?: Record<string, unknown>;
}

/** Whom a message through one of the user's chat channels is for. */
export interface ChannelAddress {
  /** A channel's id or name, or a platform. */
  channel?: string;
  /**
   * "channel_default", also when absent: the recipients whom the user has chosen for the channel, or else the user
   * himself.
   */
  targetType?: "channel_default" | "recent_session" | "session" | "chat" | "user";
  targetId?: string;
}

export type ChannelPushRequest =
  | { action: "list" }
  /** Finds the channel with this name or, without `channel`, the chat to which the conversation belongs. */
  | { action: "find"; channel?: string | undefined; originConversationId: string }
  | ({
      action: "send";
      message?: string;
      title?: string;
      originConversationId?: string;
      /**
       * Who may get the message. "user": the user alone; "known": also people whom he has let in or chosen. Absent:
       * anybody.
       */
      mayReach?: "user" | "known" | undefined;
      /**
       * The result of a finished task. If it is too long, it is sent as several messages, since no agent is there to
       * shorten it.
       */
      isTaskResult?: true;
    } & ChannelAddress);

export interface ChannelPushResult {
  success: boolean;
  message: string;
  /** The platform has not confirmed the message, but it has most likely arrived. */
  isUnconfirmed?: boolean;
  /** The channel that the action "find" has found. */
  channelId?: string | undefined;
  sessionKey?: string | undefined;
}
