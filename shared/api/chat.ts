import type { ResumeEntry, RunAgentInput } from "@ag-ui/core";
import type { ContentBlock } from "../conversation.ts";
import type { RunOrigin } from "../RunOrigin.ts";
import type { RunConfiguration } from "../run.ts";
import type { ChannelPushResult, RuntimeToolResult, ToolApprovalDecision } from "../runEvents.ts";
import { type Done, route } from "./route.ts";

/** An AG-UI run input: `threadId` is the conversation, `runId` the turn's loop id. */
export interface ChatRunInput extends Omit<RunAgentInput, "forwardedProps" | "resume"> {
  forwardedProps: { tavo: RunConfiguration };
  /**
   * Answers the interrupt that ended the run `parentRunId`; the rest of the turn follows on this response. The status
   * "cancelled" stops the run.
   */
  resume?: [ResumeEntry & { payload: ToolApprovalDecision }];
}

/** Answers with a stream of AG-UI events; only input that is refused gets an envelope. */
export const startChatRun = route<ChatRunInput, never>("POST", "/chat/runs");

interface SteeringMessage {
  conversationId: string;
  content: string | ContentBlock[];
  /** The message that shows it in the conversation: the model forgets both together. */
  messageId?: string;
  /** Who has written it, where that is not the user in the window: the turn takes it only from one with its rights. */
  origin?: RunOrigin;
}

/** Feeds a message into the running turn. HTTP status 409: nothing runs, send it as a normal turn. */
export const steerChatRun = route<SteeringMessage, Done>("POST", "/chat/steer");

interface BridgeAnswer {
  requestId: string;
}

// HTTP status 404 from these two: the request is over, or was answered before.
export const resolveRuntimeTool = route<BridgeAnswer & RuntimeToolResult, Done>(
  "POST",
  "/runtime-tools/:requestId/resolve",
);
export const resolveChannelPush = route<BridgeAnswer & ChannelPushResult, Done>(
  "POST",
  "/im/channel-push/:requestId/resolve",
);
