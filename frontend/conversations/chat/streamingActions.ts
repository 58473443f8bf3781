import type {
  ChatToolCall,
  ContentBlock,
  TimelinePart,
  ToolNoticeCard,
} from "../../../shared/conversation.ts";
import type { FileEffect, SubagentRun } from "../../../shared/run.ts";
import { frozenExecutionDuration, settleRunArtifacts } from "../messages/settling.ts";
import {
  type TimelineTextType,
  withCompletedText,
  withFinalText,
  withPart,
  withText,
} from "../messages/timeline.ts";
import { CoalescedUpdateScheduler } from "./CoalescedUpdateScheduler.ts";
import { type ChatStateAccess, changeConversation, changeMessage } from "./chatState.ts";
import { messageEditor, onAnswer } from "./messageEditor.ts";
import { StreamedTextBuffer } from "./StreamedTextBuffer.ts";

const STREAMING_STORE_INTERVAL_MS = 32;

/** How often a growing answer is stored: a crash loses at most this much of it. */
const SAVING_INTERVAL_MS = 10_000;

/**
 * A tool call that runs longer than this is stored before it has ended. It may have an effect outside the program:
 * after a crash the user must see that it had begun.
 */
const LONG_CALL_MS = 1_000;

/** How a tool call ended. A call that is marked as an error already stays so, whatever `isError` says here. */
export interface ToolCallEnd {
  result: string;
  resultContent?: ContentBlock[];
  isError?: boolean;
  hideScreenshot?: boolean;
  fileEffects?: FileEffect[];
  noticeCard?: ToolNoticeCard;
  endTime?: number;
}

/** What a running answer writes into its message. */
export function streamingActions(access: ChatStateAccess) {
  const { editAnswer, save } = messageEditor(access);
  /** Ids of the messages that have grown since they were last stored. */
  const grown = new Set<string>();
  const buffer = new StreamedTextBuffer();
  const tokenFlushScheduler = new CoalescedUpdateScheduler(STREAMING_STORE_INTERVAL_MS, () =>
    flushTokenBuffer(),
  );

  /** Applies streamed text that still waits: of one message, of one conversation, or all of it. */
  function flushTokenBuffer(conversationId?: string, messageId?: string): void {
    const pieces = buffer.take(conversationId, messageId);
    if (pieces.length === 0) return;
    access.setState((state) => ({
      conversations: pieces.reduce(
        (conversations, { type, text, ...piece }) =>
          changeConversation(conversations, piece.conversationId, (conversation) => ({
            ...conversation,
            messages: changeMessage(
              conversation.messages,
              piece.messageId,
              onAnswer((message) => withText(message, type, text)),
            ),
          })),
        state.conversations,
      ),
    }));
    for (const piece of pieces) saveSoon(piece.conversationId, piece.messageId);
  }

  function saveSoon(conversationId: string, messageId: string): void {
    if (grown.has(messageId)) return;
    grown.add(messageId);
    setTimeout(() => {
      grown.delete(messageId);
      const { messages } = access.getState().conversations[conversationId] ?? {};
      // A message that has ended meanwhile was stored when it ended.
      if (messages?.findLast(({ id }) => id === messageId)?.isStreaming) save(conversationId, messageId);
    }, SAVING_INTERVAL_MS);
  }

  function isRunning(conversationId: string, messageId: string, toolCallId: string): boolean {
    const { messages } = access.getState().conversations[conversationId] ?? {};
    const message = messages?.findLast(({ id }) => id === messageId);
    const calls = message?.role === "assistant" ? message.toolCalls : undefined;
    return calls?.some(({ id, isExecuting }) => id === toolCallId && isExecuting) ?? false;
  }

  const editToolCall = (
    conversationId: string,
    messageId: string,
    toolCallId: string,
    change: (call: ChatToolCall) => ChatToolCall,
  ) => {
    editAnswer(conversationId, messageId, (message) => ({
      ...message,
      toolCalls: message.toolCalls?.map((call) => (call.id === toolCallId ? change(call) : call)),
    }));
    save(conversationId, messageId);
  };

  return {
    flushTokenBuffer,

    appendTimelineText(
      conversationId: string,
      messageId: string,
      text: string,
      type: TimelineTextType = "text",
    ): void {
      if (!text) return;
      if (buffer.holdsOtherType(conversationId, messageId, type)) flushTokenBuffer(conversationId, messageId);
      buffer.add({ conversationId, messageId, type, text });
      tokenFlushScheduler.schedule();
    },

    completeTimelineText(conversationId: string, messageId: string, type: TimelineTextType): void {
      flushTokenBuffer(conversationId, messageId);
      editAnswer(conversationId, messageId, (message) => withCompletedText(message, type));
    },

    addTimelinePart(conversationId: string, messageId: string, part: TimelinePart): void {
      // Text that was streamed before this part may still be waiting in the buffer. Apply it first, so that the order
      // stays right.
      flushTokenBuffer(conversationId, messageId);
      editAnswer(conversationId, messageId, (message) => withPart(message, part));
    },

    finalizeTimelineText(conversationId: string, messageId: string): void {
      flushTokenBuffer(conversationId, messageId);
      editAnswer(conversationId, messageId, withFinalText);
    },

    /** Ends one message of an answer while the run goes on in another. */
    sealStreamingMessage(conversationId: string, messageId: string): void {
      flushTokenBuffer(conversationId, messageId);
      editAnswer(conversationId, messageId, (message) => ({
        ...settleRunArtifacts(withFinalText(message)),
        isStreaming: false,
        executionDuration:
          message.executionDuration ?? frozenExecutionDuration(message.timestamp, Date.now()),
      }));
      save(conversationId, messageId);
    },

    /**
     * Adds a tool call, or merges it into the call of the same id. It is stored when the call has ended, or once it has
     * run for `LONG_CALL_MS`.
     */
    upsertToolCall(conversationId: string, messageId: string, toolCall: ChatToolCall): void {
      editAnswer(conversationId, messageId, (message) => {
        const calls = message.toolCalls ?? [];
        const place = calls.findIndex((call) => call.id === toolCall.id);
        return {
          ...message,
          toolCalls:
            place === -1 ? [...calls, toolCall] : calls.with(place, { ...calls[place], ...toolCall }),
        };
      });
      setTimeout(() => {
        if (isRunning(conversationId, messageId, toolCall.id)) save(conversationId, messageId);
      }, LONG_CALL_MS);
    },

    updateToolCall(conversationId: string, messageId: string, toolCallId: string, end: ToolCallEnd): void {
      editToolCall(conversationId, messageId, toolCallId, (call) => {
        const noticeCard = noticeCardOf(call.name, end.result);
        return {
          ...call,
          ...end,
          isError: call.isError || end.isError,
          isExecuting: false,
          ...(noticeCard && { noticeCard }),
        };
      });
    },

    updateToolCallSubagentRuns(
      conversationId: string,
      messageId: string,
      toolCallId: string,
      runs: SubagentRun[],
    ): void {
      editToolCall(conversationId, messageId, toolCallId, (call) => ({ ...call, subagentRuns: runs }));
    },

    setToolCallNoticeCardAction(
      conversationId: string,
      messageId: string,
      toolCallId: string,
      action: ChatToolCall["noticeCardAction"],
    ): void {
      editToolCall(conversationId, messageId, toolCallId, (call) => ({ ...call, noticeCardAction: action }));
    },
  };
}

const CARD_TOOLS: Record<ToolNoticeCard["type"], string[]> = {
  "email-account-setup": ["email_account_prepare"],
  "sent-mail": ["email_send", "jov_mail_send"],
  "skill-proposal": ["skill_propose"],
};

/**
 * The card that a tool asks the chat to show under its call. Each card is accepted only from its own tools. The mail
 * card, for example, asks for a password and sends it to the servers that it names: it must not come from a web page or
 * an outside server.
 */
function noticeCardOf(toolName: string, result: string): ToolNoticeCard | undefined {
  if (!result.includes("notice_card")) return undefined;
  try {
    // Notes for the model may follow the JSON, such as where the whole result is stored.
    const [json = ""] = result.split("\n\n", 1);
    const card: ToolNoticeCard | undefined = Object(JSON.parse(json)).notice_card;
    return card && CARD_TOOLS[card.type]?.includes(toolName) ? card : undefined;
  } catch {
    return undefined;
  }
}
