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

/** Answers with a stream of AG-UI events. Refused input gets a JSON answer, as on the other routes. */
export const startChatRun = route<ChatRunInput, never>("POST", "/chat/runs");

interface SteeringMessage {
  conversationId: string;
  content: string | ContentBlock[];
  /**
   * The id of the message that shows this text in the conversation. When the user deletes that message, the model
   * forgets the text as well.
   */
  messageId?: string;
  /**
   * Who has written the message, if not the user in the window. The host may refuse it: a customer's words must not be
   * carried out with the rights of the user who works here.
   */
  origin?: RunOrigin;
}

/** Feeds a message into the running turn. HTTP status 409: nothing runs, send it as a normal turn. */
export const steerChatRun = route<SteeringMessage, Done>("POST", "/chat/steer");

interface BridgeAnswer {
  requestId: string;
}

// The page's answers to tools that wait for it. HTTP status 404: the tool no longer waits, or has been answered before.
export const resolveRuntimeTool = route<BridgeAnswer & RuntimeToolResult, Done>(
  "POST",
  "/runtime-tools/:requestId/resolve",
);
export const resolveChannelPush = route<BridgeAnswer & ChannelPushResult, Done>(
  "POST",
  "/im/channel-push/:requestId/resolve",
);
