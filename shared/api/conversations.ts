import type {
  ChatMessage,
  ConversationContextState,
  ConversationIndex,
  ConversationJournalEvent,
  MessagePage,
} from "../conversation.ts";
import type {
  ChatFileAttachment,
  ChatImageAttachment,
  HydratedImage,
  OutputCaptureInput,
  OutputFileSource,
  OutputImageRead,
  OutputManifestEntry,
  OutputResolveInput,
  ShareBundleAttachment,
} from "../conversationFiles.ts";
import { type Done, type Nothing, route } from "./route.ts";

/** Tokens that a conversation's agent session has used so far. */
export interface SessionUsageSnapshot {
  tokens: { input: number; output: number; cacheRead: number; cacheWrite: number; total: number };
  cost: number;
  /**
   * How full the model's context window is; null while its size isn't known. `tokens` and `percent` are null while they
   * can't be told.
   */
  context: { tokens: number | null; contextWindow: number; percent: number | null } | null;
}

/** One day of the usage history. */
export interface DailyUsageRecord {
  /** The user's local day, YYYY-MM-DD. */
  date: string;
  entries: DailyUsageEntry[];
}

/** What one conversation used of one model on one day. */
export interface DailyUsageEntry {
  usageSchemaVersion: 2;
  conversationId: string;
  /** The model's id, or one of `USAGE_WITHOUT_MODEL`. */
  model: string;
  requests: number;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
}

/** Stands in place of a model's id for usage whose model the session does not name. */
export const USAGE_WITHOUT_MODEL = { summary: "会话整理", toolResult: "工具结果" } as const;

/** The event by which the host tells the pages a conversation's new title. */
export const CONVERSATION_TITLE_EVENT = "conversation:title";

export interface ConversationTitleEvent {
  conversationId: string;
  /** Null when the run that could have named the conversation ended without doing so. */
  title: string | null;
}

/** `details` of the failure when a commit holds an event that can never be stored. */
export interface RefusedEvent {
  /** The position in the batch of the first event that can't be stored. */
  eventIndex: number;
}

/** How many items one request may have. The host refuses more, so the pages split larger amounts. */
export const MOST_IN_REQUEST = { events: 512, references: 256, captures: 128, attachments: 64 };

interface ConversationInput {
  conversationId: string;
}

export const listConversations = route<Nothing, ConversationIndex>("GET", "/conversations/index");
export const replaceConversationIndex = route<Pick<ConversationIndex, "entries">, ConversationIndex>(
  "PUT",
  "/conversations/index",
);
/** Stores new and changed entries and takes out the named ones; all others stay as they are. */
export const changeConversationIndex = route<
  Pick<ConversationIndex, "entries"> & { removed: string[] },
  Done
>("PATCH", "/conversations/index");
/** The events are stored all or none. */
export const commitConversationEvents = route<
  ConversationInput & { events: ConversationJournalEvent[] },
  { revision: number; accepted: number }
>("POST", "/conversations/:conversationId/events");
/**
 * Reads a page of messages: those of the last `maxTurns` runs (24 when absent, 100 at most) before `beforeOffset`, or
 * before the end.
 */
export const readConversationMessagePage = route<
  ConversationInput & { beforeOffset?: number; maxTurns?: number },
  MessagePage
>("GET", "/conversations/:conversationId/messages");
export const readAllConversationMessages = route<
  ConversationInput,
  { messages: ChatMessage[]; revision: number }
>("GET", "/conversations/:conversationId/messages/all");
export const readConversationContext = route<ConversationInput, MessagePage["contextState"]>(
  "GET",
  "/conversations/:conversationId/context",
);
export const writeConversationContext = route<
  ConversationInput & { context: ConversationContextState },
  ConversationContextState
>("PUT", "/conversations/:conversationId/context");
/** Removes everything stored for the conversation, and its scratch workspace when that is empty and unused. */
export const removeConversationJournal = route<ConversationInput & { workspacePath?: string }, Done>(
  "DELETE",
  "/conversations/:conversationId",
  "query",
);

export const resolveConversationOutputs = route<
  { items: OutputResolveInput[] },
  { results: OutputFileSource[] }
>("POST", "/conversations/outputs/resolve");
export const readConversationOutputImage = route<{ item: OutputResolveInput }, OutputImageRead>(
  "POST",
  "/conversations/outputs/image",
);
/** An entry is null if its item is no file that may be copied, or already lies among the conversation's outputs. */
export const captureConversationOutputs = route<
  ConversationInput & { items: OutputCaptureInput[] },
  { entries: (OutputManifestEntry | null)[] }
>("POST", "/conversations/:conversationId/outputs/capture");
export const installSharedOutputs = route<
  ConversationInput & { items: Record<string, ShareBundleAttachment> },
  { installed: number; skipped: number }
>("POST", "/conversations/:conversationId/outputs/install-shared");

/** Stores attached images in the conversation's folder. Each may have 25 MiB at most. */
export const materializeConversationImages = route<
  ConversationInput & { images: ChatImageAttachment[] },
  { images: ChatImageAttachment[] }
>("POST", "/conversations/:conversationId/attachments/materialize");
/** Reads the bytes of a conversation's images, at most 128 of them in one request. */
export const hydrateConversationImages = route<
  ConversationInput & { paths: string[] },
  { images: HydratedImage[] }
>("POST", "/conversations/:conversationId/attachments/hydrate");
/**
 * Copies attached files into the conversation's folder. A file over 5 MiB isn't copied: the attachment refers to the
 * user's own file.
 */
export const materializeConversationFiles = route<
  ConversationInput & { files: ChatFileAttachment[] },
  { files: ChatFileAttachment[] }
>("POST", "/conversations/:conversationId/attachments/files/materialize");
/** The path of the user's own file from which an attachment was copied; null if it is unknown or gone. */
export const findAttachmentOrigin = route<ConversationInput & { name: string }, { path: string | null }>(
  "GET",
  "/conversations/:conversationId/attachments/files/:name/origin",
);

export const readSessionUsage = route<ConversationInput, SessionUsageSnapshot | null>(
  "GET",
  "/conversations/:conversationId/session-usage",
);
export const readUsageHistory = route<Nothing, DailyUsageRecord[]>("GET", "/conversations/usage-history");
