import type { ContentBlock } from "../../../shared/conversation.ts";
import type { ResponsesReasoningItem, RunConfiguration } from "../../../shared/run.ts";

/** One run, with everything that the host knows about it. It does not change after it was created. */
export interface BackendChatRequest
  extends Readonly<Omit<RunConfiguration, "assistantMessageId" | "autoTitlePending">> {
  readonly conversationId: string;
  readonly userMessageId: string;
  /** The id of the assistant message that receives the answer. */
  readonly messageId: string;
  /** The id of the run. */
  readonly loopId: string;
  /** The user's own words, without what was attached. */
  readonly message: string;
  /** The conversation's messages as the page has sent them, including the one to answer. */
  readonly history: readonly BackendChatMessage[];
  /** Additional instructions from the page, for this run only. */
  readonly systemInstructions?: string;
  /** Whether the conversation still has its placeholder title, so that this run may give it one. */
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
