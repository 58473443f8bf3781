import type { ContentBlock } from "../../../shared/conversation.ts";
import type { ResponsesReasoningItem, RunConfiguration } from "../../../shared/run.ts";

/** One run as the host knows it. Read-only once built. */
export interface BackendChatRequest
  extends Readonly<Omit<RunConfiguration, "assistantMessageId" | "autoTitlePending">> {
  readonly conversationId: string;
  readonly userMessageId: string;
  /** The assistant message that receives the answer. */
  readonly messageId: string;
  /** The run. */
  readonly loopId: string;
  /** The user's own words, without what was attached. */
  readonly message: string;
  /** The user's and the assistant's messages as the page sent them, the one to answer included. */
  readonly history: readonly BackendChatMessage[];
  /** What the page adds to the instructions of this run alone. */
  readonly systemInstructions?: string;
  /** The conversation still has its placeholder title, so this run may name it. */
  readonly autoTitlePending: boolean;
}

export type BackendChatMessage = BackendUserMessage | BackendAssistantMessage;

interface BackendUserMessage {
  id: string;
  role: "user";
  content: string | ContentBlock[];
}

interface BackendAssistantMessage {
  id: string;
  role: "assistant";
  content: string;
  thinking?: string;
  responsesReasoningItems?: ResponsesReasoningItem[];
}
