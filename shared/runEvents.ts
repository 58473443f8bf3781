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
  /** What fills the context, where the run says; its form is the run's own. */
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
   * A message that the user steered into the running turn, now taken up by the model. `failure` is how the answer before
   * it broke off, if it did. One from the queue has an id.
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
  /** All rows of one launching tool call; they replace the earlier ones. */
  [TavoAgUiCustomEventName.SUBAGENT_RUNS]: { callId: string; runs: SubagentRun[] };
  [TavoAgUiCustomEventName.RUNTIME_TOOL_REQUEST]: BridgeRequest<RuntimeToolRequest>;
  [TavoAgUiCustomEventName.CHANNEL_PUSH_REQUEST]: BridgeRequest<ChannelPushRequest>;
}

export type TavoAgUiCustomEvent = {
  [Name in keyof CustomEventValues]: { name: Name; value: CustomEventValues[Name] };
}[keyof CustomEventValues];

/** Where a tool call belongs among delegated runs. */
interface ToolCallOrigin {
  /** Set when the call launches child runs; `agentName` is then the first child. */
  kind?: "delegate";
  agentName?: string;
  /** The delegating call inside whose run this call was made. */
  parentCallId?: string;
  parentAgentName?: string;
}

/** `rawEvent.tavo` of TOOL_CALL_START. */
export interface ToolCallStartMetadata extends ToolCallOrigin {
  input: Record<string, unknown>;
  startedAt: number;
}

/** `rawEvent.tavo` of TOOL_CALL_RESULT. */
export interface ToolCallResultMetadata extends ToolCallOrigin {
  toolCallName: string;
  isError: boolean;
  fileEffects?: FileEffect[];
  /** That the tool has returned, each by its file. */
  pictures?: ImageBlock[];
  /** Of a failed call, which has no result to ask for one. */
  noticeCard?: ToolNoticeCard;
  endedAt: number;
}

/** Ends a run's response while a tool call waits for the user's approval. */
export interface ToolApprovalInterrupt {
  id: string;
  reason: "tool_call";
  /** What the user is asked to approve. */
  message: string;
  /** An id of its own, not that of the call to approve. */
  toolCallId: string;
  /** JSON schema of `ToolApprovalDecision`. */
  responseSchema: Record<string, unknown>;
  /** ISO 8601; a later decision counts as none. */
  expiresAt: string;
  metadata: { toolName: string; input: Record<string, unknown>; subject?: ApprovalSubject };
}

/** Among the recipients of a mail: whomever the agent will find to write to. */
export const WHOM_IT_FINDS = "*";

/** What an approval is about, where the page has words of its own for it. */
export type ApprovalSubject =
  | { kind: "command"; command: string }
  | { kind: "skill-removal"; name: string }
  /** The first mails to somebody: all that the answer sends, each whole. In the chat of an outreach they may be later ones. */
  | { kind: "mails"; newPeople: string[]; isOutreach?: boolean; mails: AskedMail[] }
  /** A scheduled task that is to write to them. */
  | { kind: "task-mail"; task: string; recipients: string[] }
  | { kind: "signature"; text: string }
  | { kind: "reply-address"; address: string };

export interface AskedMail {
  /** To, cc and bcc. */
  recipients: string[];
  subject: string;
  text: string;
  /** Absolute paths, each with the first words of the file. */
  attachments: { path: string; opening?: string }[];
  /** Its recipients, of several companies, would see each other's addresses. */
  isShared?: boolean;
}

/** The `payload` that resumes the run. */
export interface ToolApprovalDecision {
  approved: boolean;
}

/** Work that a tool asks of the page. The answer comes back under the same id. */
export interface BridgeRequest<Request> {
  requestId: string;
  request: Request;
}

/** Members of an "mcp_server" request come from the model: the page checks what its action needs. */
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
  /** "channel_default", and when absent: whom the user has chosen for the channel, else he himself. */
  targetType?: "channel_default" | "recent_session" | "session" | "chat" | "user";
  targetId?: string;
}

export type ChannelPushRequest =
  | { action: "list" }
  /** Which channel has that name; without one, the chat to which the conversation belongs. */
  | { action: "find"; channel?: string | undefined; originConversationId: string }
  | ({
      action: "send";
      message?: string;
      title?: string;
      originConversationId?: string;
      /** "user": him alone; "known": also those whom he lets in or has chosen. Absent: anybody. */
      mayReach?: "user" | "known" | undefined;
      /** Nobody can shorten it any more, so it goes in as many messages as it takes. */
      isTaskResult?: true;
    } & ChannelAddress);

export interface ChannelPushResult {
  success: boolean;
  message: string;
  /** It has most likely arrived all the same. */
  isUnconfirmed?: boolean;
  /** What was found. */
  channelId?: string | undefined;
  sessionKey?: string | undefined;
}
