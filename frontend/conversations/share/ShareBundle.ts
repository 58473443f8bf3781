import type { ChatConversation, ChatMessage } from "../../../shared/conversation.ts";
import type { ShareBundleAttachment } from "../../../shared/conversationFiles.ts";

export const SHARE_SCHEMA_VERSION = 1;

/** The local API takes 50 MiB in one request. The rest is for the JSON around a bundle's files. */
export const MAX_REQUEST_BYTES = 49 * 1024 * 1024;

/** A copy of a conversation that may leave the computer: its secrets removed, the agent's files inside. */
export interface ShareBundle {
  schema: {
    tavoShareVersion: typeof SHARE_SCHEMA_VERSION;
    /** "standard" leaves out whatever the user has uploaded. */
    tier: "standard";
    exportedAt: number;
  };
  conversation: Pick<ChatConversation, "id" | "title" | "createdAt" | "updatedAt">;
  messages: ChatMessage[];
  /** The conversation's files, by their original paths. */
  attachments: Record<string, ShareBundleAttachment>;
  stats: {
    /**
     * How many secrets were removed from texts, reasoning and tool calls. The timeline repeats these texts, and is not
     * counted again.
     */
    redactionCount: number;
    attachmentCount: number;
    embeddedCount: number;
    /** An estimate: the length of the bundle as JSON. */
    sizeBytes: number;
  };
}
