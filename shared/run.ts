import type { ExpertPackage } from "./experts.ts";
import type { FailureReport } from "./failures/Failure.ts";
import { trimmedText } from "./looseValues.ts";
import type { McpServerConfig } from "./mcp.ts";
import type { ProviderConfig } from "./providers.ts";
import type { RunOrigin } from "./RunOrigin.ts";

/** Who answers a conversation: the general assistant, or one expert who has taken it over. */
export type ConversationExecutionMode =
  { kind: "general" } | { kind: "expert"; expertId: string; expertName?: string };

export const GENERAL_CONVERSATION_MODE: ConversationExecutionMode = Object.freeze({ kind: "general" });

/** Reads a mode from a file or a request. An expert without an id gets his name as the id. */
export function normalizeConversationExecutionMode(value: unknown): ConversationExecutionMode {
  const { kind, expertId, expertName } = Object(value);
  const name = trimmedText(expertName);
  const id = trimmedText(expertId) || name;
  if (kind !== "expert" || !id) return GENERAL_CONVERSATION_MODE;
  return name ? { kind, expertId: id, expertName: name } : { kind, expertId: id };
}

export function createExpertConversationMode(
  expertId: string,
  expertName?: string,
): ConversationExecutionMode {
  return normalizeConversationExecutionMode({ kind: "expert", expertId, expertName });
}

/** "autonomous" never asks the user. */
export type PermissionMode = "smart" | "autonomous";

/** A provider as far as a run needs it. Never log it: it carries the key. */
export type RunProvider = Pick<ProviderConfig, "id" | "baseUrl" | "apiFormat"> &
  Partial<Pick<ProviderConfig, "name" | "apiKey">>;

/** Access of the signed-in account to one of the maker's cloud services. */
export interface CloudServiceAccess {
  baseUrl: string;
  tokenValue: string;
  loginName: string;
}

/** One skill that the model may load in a run. */
export interface SkillCatalogEntry {
  name: string;
  description: string;
  trigger?: string;
  doNotTrigger?: string;
  filePath: string;
  skillDir: string;
  allowedTools?: string[];
  requiredTools?: string[];
  maxTurns?: number;
}

/** What the page sends with every run, as `forwardedProps.tavo` of the run input. */
export interface RunConfiguration {
  /** The id of the empty message in the page that receives the answer. */
  assistantMessageId: string;
  /**
   * The user's messages whose turns this run replaces, as when an answer is made anew. The old turns stay until this
   * run has said or done something.
   */
  replacedMessageIds?: string[];
  provider: RunProvider;
  model: string;
  workspacePath?: string;
  /** The model that generates images. Absent: the chat model does it. */
  imageGeneration?: { provider: RunProvider; model: string; supportsReferenceImages: boolean };
  visionInput?: boolean;
  reasoningSupported?: boolean;
  reasoningEffort?: string;
  /** A turn limit, which the host does not enforce. */
  maxTurns?: number | null;
  maxOutputTokens?: number;
  contextWindow?: number;
  mcpServers?: Omit<McpServerConfig, "enabled" | "internal">[];
  skillCatalog?: SkillCatalogEntry[];
  activeSkillInstructions?: string;
  activeSkills?: string[];
  /** The name of the first skill in `activeSkills`. */
  activeSkill?: string | null;
  agents?: ExpertPackage[];
  executionMode?: ConversationExecutionMode;
  /** The user's setting. It counts only for runs that he begins himself, and is "smart" when absent. */
  permissionMode?: PermissionMode;
  /** Who began the run. Absent: the user, in the program's own window. */
  origin?: RunOrigin | undefined;
  /** The chat platform on which the conversation takes place; absent for a chat in the program's window. */
  chatPlatform?: string | undefined;
  /** The conversation still has its placeholder title, so this run may name it. */
  autoTitlePending?: boolean;
  digitalHumanProductId?: string;
  /** Experts whose files the agent must not overwrite. */
  protectedAgentNames?: string[];
  /** Files that the user has changed in the window but not saved yet, so that the disk has an older content. */
  unsavedFiles?: string[];
  /** The answer comes from the messages alone: the run has no tools, whoever began it. */
  kbOnlyMode?: boolean;
  selectedKbIds?: string[];
  kbApiConfig?: CloudServiceAccess;
  jovApiConfig?: CloudServiceAccess;
}

/** A reasoning item of the Responses API. It is kept only to be sent back to the model, and never read. */
export type ResponsesReasoningItem = Record<string, unknown>;

/** The JSON inside `encryptedValue` of an assistant message in the run input. */
export interface AssistantHistoryMetadata {
  tavo: { thinking?: string; responsesReasoningItems?: ResponsesReasoningItem[] };
}

/** How a run ended. */
export interface RunTerminationRecord {
  reason:
    | "user_stop"
    | "max_turns"
    | "max_output_tokens"
    | "tool_calls"
    | "network_error"
    | "error"
    | "model_stop"
    | "unknown";
  source: "user" | "model" | "runtime";
  /** What the user is told of a failure. The answer's text ends with it, for those who get the text alone. */
  explanation?: string;
  /** Why the model stopped, as its last message reported it. */
  finishReason?: string;
  responseId?: string;
  detail?: string;
  /** What the host says of a failure, for pages to put into the user's language. */
  failure?: FailureReport;
  /**
   * Ids of the failed tool calls that should have changed a file or a record, or reached somebody, and that no later
   * call has made good.
   */
  undone?: string[];
  at: number;
}

/** Token counts of one model call. */
export interface MessageUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadInputTokens?: number;
  cacheCreationInputTokens?: number;
}

/** A file that a tool call wrote. */
export interface FileEffect {
  path: string;
  operation: "write";
  role: "deliverable" | "intermediate";
  /** "presented": the agent showed an existing file; "declared": the call registered, made or wrote it. */
  source: "presented" | "declared";
  description?: string;
}

/** The row in the chat that shows the progress of one subagent. */
export interface SubagentRun {
  /** Unique among the rows of the tool call that launched the subagent. */
  key: string;
  agent: string;
  task?: string;
  /** "delegated": the subagent goes on working although the tool call that launched it has returned. */
  status: "running" | "delegated" | "completed" | "error" | "stopped";
  runId?: string;
  asyncDir?: string;
  /** The place of this row's subagent within the run. */
  runIndex?: number;
  sessionFile?: string;
  transcriptPath?: string;
  error?: string;
  /** The tool that the subagent is using. Absent, like `currentPath`, while it thinks and once it has ended. */
  currentTool?: string;
  currentPath?: string;
  toolCount?: number;
  turnCount?: number;
  model?: string;
  inputTokens?: number;
  outputTokens?: number;
  tokens?: number;
  durationMs?: number;
  /** The subagent's latest tool calls, six at most. */
  recentTools?: { tool: string; args?: string; endMs?: number }[];
}
