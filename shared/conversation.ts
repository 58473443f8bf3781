import type { FailureReport } from "./failures/Failure.ts";
import type { ActiveModelSelection } from "./providers.ts";
import type { RunOrigin } from "./RunOrigin.ts";
import type {
  ConversationExecutionMode,
  FileEffect,
  MessageUsage,
  ResponsesReasoningItem,
  RunTerminationRecord,
  SubagentRun,
} from "./run.ts";
import type { SkillProposalNotice } from "./skills/skillDraft.ts";

// Journals and the index store these records as they stand, so what is optional here must stay optional.
// Times are milliseconds since the epoch, durations whole seconds.

export type ChatMessage = ChatUserMessage | ChatAssistantMessage | ChatSystemMessage;

interface ChatMessageBase {
  id: string;
  content: string | ContentBlock[];
  timestamp: number;
  /** The same for all messages of one run. */
  loopId?: string;
  /** True while the answer arrives. A stored message never has it. */
  isStreaming?: boolean;
  /** A notice, not part of the dialogue: no model and no share bundle gets it. */
  isSystem?: boolean;
}

export interface ChatUserMessage extends ChatMessageBase {
  role: "user";
  /**
   * Information for the model that the chat does not show. It is added to the content only when the message is sent to
   * a model.
   */
  modelRuntimeContext?: string;
  skill?: { name: string };
  delegateAgent?: { name: string };
  /** Read it with `originOf`, which also understands messages of older versions. */
  origin?: RunOrigin;
  /** Older versions stored this flag and `isFromStranger` in place of `origin`. */
  isFromOthers?: boolean;
  isFromStranger?: boolean;
}

export interface ChatAssistantMessage extends ChatMessageBase {
  role: "assistant";
  thinking?: string;
  thinkingDuration?: number;
  /** The tokens of the turn's latest model call. */
  usage?: MessageUsage;
  termination?: RunTerminationRecord;
  executionDuration?: number;
  /** The expert that answered. */
  sourceExpert?: { expertId: string; name: string; avatar: string; description: string };
  toolCalls?: ChatToolCall[];
  /** Tool calls kept for the model. The chat shows them only when `toolCalls` is empty. */
  toolCallsForContext?: ChatToolCallContext[];
  timeline?: TimelinePart[];
  /** What older versions stored in place of `timeline`. */
  executionSteps?: LegacyExecutionStep[];
  responsesReasoningItems?: ResponsesReasoningItem[];
}

export interface ChatSystemMessage extends ChatMessageBase {
  role: "system";
}

/** A user message with images holds the images first, then one text. */
export type ContentBlock = TextBlock | ImageBlock | DocumentBlock;

export interface TextBlock {
  type: "text";
  text: string;
}

export interface ImageBlock {
  type: "image";
  source: Base64Source;
  /** Where the image lies on disk; its bytes are read from there when a model needs them. */
  filePath?: string;
}

export interface DocumentBlock {
  type: "document";
  source: Base64Source;
  filePath?: string;
}

interface Base64Source {
  type: "base64";
  media_type: string;
  /** Empty in stored messages: the bytes are read from the file when they are needed. */
  data: string;
}

export interface ChatToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  isExecuting: boolean;
  startTime?: number;
  endTime?: number;
  /** Set when the call launched subagents. */
  kind?: "delegate";
  /** For a call that launched subagents, the first of them. */
  agentName?: string;
  /** Set for a call that a subagent has made: the id of the call that launched this subagent. */
  parentCallId?: string;
  parentAgentName?: string;
  result?: string;
  resultContent?: ContentBlock[];
  isError?: boolean;
  hideScreenshot?: boolean;
  fileEffects?: FileEffect[];
  noticeCard?: ToolNoticeCard;
  /** What the user has answered to the card. Absent or "deferred": he can still answer. */
  noticeCardAction?: "accepted" | "rejected" | "rejected-category" | "deferred";
  subagentRuns?: SubagentRun[];
  hidden?: boolean;
}

export type ChatToolCallContext = Pick<
  ChatToolCall,
  "name" | "input" | "result" | "resultContent" | "isError"
> & { id?: string };

/** A card that a tool asks the chat to show, as `notice_card` of its JSON result. */
export type ToolNoticeCard =
  | {
      type: "email-account-setup";
      /** The id of the mail account that the agent has set up. The user still has to enter its password. */
      id: string;
      emailAccountSetup: {
        accountId: string;
        name: string;
        email: string;
        provider: string;
        imapHost: string;
        imapPort: number;
        smtpHost: string;
        smtpPort: number;
      };
    }
  | SkillProposalNotice
  | SentMailNotice;

/** A mail that the agent has sent in the user's name, or has tried to send. */
export interface SentMailNotice {
  type: "sent-mail";
  id: string;
  sentMail: {
    subject: string;
    recipients: readonly string[];
    /** Recipients whom the server has refused while it accepted others. */
    rejected: readonly string[];
    /** "queued": cloud delivery will send the mail. "unconfirmed": it may have been sent. "failed": it was not sent. */
    state: "sent" | "queued" | "unconfirmed" | "failed";
    /** Why the mail was not sent. Absent when the user himself has refused it. */
    reason?: FailureReport;
  };
}

/** One step of an assistant's turn, in the order in which the run produced them. */
export type TimelinePart = TimelineTextPart | TimelineToolPart;

export interface TimelineTextPart {
  id: string;
  type: "thinking" | "text" | "commentary";
  content: string;
  /**
   * Changes only in this order. "final" marks the turn's answer: one part at most has it, and never one of type
   * "thinking".
   */
  status: "streaming" | "completed" | "final";
}

export interface TimelineToolPart {
  id: string;
  /** "delegate" for a tool call that launched subagents. */
  type: "tool" | "delegate";
  /** The same id as `toolCallId`. */
  stepId: string;
  toolCallId: string;
  agentName?: string;
  parentToolCallId?: string;
}

export interface LegacyExecutionStep {
  id: string;
  /** The kind of step: "thinking", "commentary", "tool", "delegate" and others. */
  type: string;
  detail?: string;
  agentName?: string;
  /** "running", "completed", "error" and others. */
  status: string;
  childSteps?: LegacyExecutionStep[];
}

interface ConversationMetadata {
  /**
   * Also the name of the conversation's folder. So it consists of 1 to 160 letters, digits, ".", "_" and "-", and not
   * of dots alone.
   */
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  workspacePath: string | null;
  projectId?: string;
  /**
   * The user has taken the conversation out of its project. It is not put back, although its folder belongs to the
   * project.
   */
  removedFromProject?: boolean;
  scheduledTaskId?: string;
  triggerId?: string;
  imChannelId?: string;
  imPlatform?: string;
  digitalHumanProductId?: string;
  pinned?: boolean;
  pinnedAt?: number;
  /** The model chosen for this conversation alone. While it can't be used, the default model answers. */
  activeModel?: ActiveModelSelection;
  executionMode?: ConversationExecutionMode;
  readOnly?: boolean;
  /** A side chat of the workbench, deleted at the next start. */
  aux?: boolean;
  /** Set when the conversation came from a share bundle. */
  importedFrom?: { schemaVersion: number; importedAt: number };
}

/** What the index holds of a conversation. The page owns it, the host stores it unchanged. */
export interface ConversationIndexEntry extends ConversationMetadata {
  messageCount: number;
}

export interface ConversationIndex {
  version: 1;
  entries: Record<string, ConversationIndexEntry>;
}

/** A loaded conversation. Only its messages and the members of its index entry outlive the page. */
export interface ChatConversation extends ConversationMetadata {
  /** The newest messages; older ones are loaded on demand. */
  messages: ChatMessage[];
  status: "idle" | "running" | "completed" | "error";
  /** When the answer was completed. Set only while `status` is "completed". */
  completedAt?: number;
  /** The MCP servers that the conversation may use. Absent or empty: all enabled ones. */
  enabledMCPServers?: string[];
  activeSkills?: string[];
  /** The text that the user has given each skill as its argument, by the skill's name. */
  activeSkillArgs?: Record<string, string>;
}

/** One change of a conversation's messages. An event id that was committed before is skipped. */
export type ConversationJournalEvent = { eventId: string } & (
  | { type: "message.upsert"; message: ChatMessage }
  | { type: "message.delete"; messageId: string }
  /** Removes that message and every later one. */
  | { type: "messages.truncate"; fromId: string }
);

export interface MessagePage {
  messages: ChatMessage[];
  /**
   * The position of the page's first message. Pass it to the next call to read the messages before. Null for an empty
   * page.
   */
  beforeOffset: number | null;
  hasMore: boolean;
  /** Counts the events that the conversation's journal has stored. */
  revision: number;
  /** Damaged lines of the conversation's journal: what they held is missing from the history. */
  unreadableLines: number;
  /** The conversation's `ConversationContextState` as the page stored it: the host does not check it. */
  contextState: Record<string, unknown> | null;
}

/** A summary that stands for the conversation's older messages. */
export interface ConversationContextState {
  version: 1;
  summary: string;
  coveredUntilMessageId: string;
  sourceMessageCount: number;
  estimatedTokens: number;
  updatedAt: number;
}
