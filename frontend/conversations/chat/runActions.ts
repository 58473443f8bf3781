import type {
  ChatAssistantMessage,
  ChatConversation,
  ChatUserMessage,
} from "../../../shared/conversation.ts";
import type { MessageUsage } from "../../../shared/run.ts";
import { frozenExecutionDuration, settleRunArtifacts } from "../messages/settling.ts";
import { stopAnswer } from "../messages/stopping.ts";
import { upsertMessage } from "../storage/conversationStorage.ts";
import { generatedTitleGate } from "../titles/generatedTitleGate.ts";
import { getDefaultConvTitle } from "../titles/placeholderTitle.ts";
import { conversationTodoClient } from "../todos/ConversationTodoClient.ts";
import { abortRun, getAbortController, releaseAbortController } from "./abortControllers.ts";
import { persistAddedMessage, withAddedMessages } from "./addedMessages.ts";
import {
  type AgentStatus,
  type ChatStateAccess,
  changeConversation,
  changeMessage,
  messagesBefore,
  withMetadata,
} from "./chatState.ts";
import { messageEditor, onAnswer } from "./messageEditor.ts";
import { holdReplaced } from "./replacedTurns.ts";
import type { replacementActions } from "./replacementActions.ts";

/** Begins and ends runs, and keeps the status of the page's agent. */
export function runActions(
  access: ChatStateAccess,
  flushTokenBuffer: (conversationId: string) => void,
  { takeBackNewTurn }: ReturnType<typeof replacementActions>,
) {
  const { getState, setState } = access;
  const { save } = messageEditor(access);

  function setAgentStatus(status: AgentStatus, tool: string | null = null, agentName?: string): void {
    const { agentStatus, currentTool, thinkingStartTime, activeAgentNames } = getState();
    const changed = agentStatus !== status || currentTool !== tool;
    const isNewAgent =
      agentName !== undefined && status === "tool-calling" && !activeAgentNames.includes(agentName);
    const isUnsettled =
      status === "idle"
        ? thinkingStartTime !== null || activeAgentNames.length > 0
        : status === "thinking" && thinkingStartTime === null;
    // This is called with every piece of streamed text, and then there is nearly always nothing to change.
    if (!changed && !isNewAgent && !isUnsettled) return;
    setState(() => ({
      agentStatus: status,
      currentTool: tool,
      ...(isNewAgent && { activeAgentNames: [...activeAgentNames, agentName] }),
      ...(status === "thinking" && {
        thinkingStartTime: changed ? Date.now() : (thinkingStartTime ?? Date.now()),
      }),
      ...(status === "idle" && { thinkingStartTime: null, activeAgentNames: [] }),
    }));
  }

  return {
    getAbortController,
    setAgentStatus,

    setCurrentUsage(usage: MessageUsage): void {
      setState(() => ({ currentUsage: usage }));
    },

    /**
     * Shows a new turn. With `replaceFrom` it takes the place of that message and everything after it, at first only on
     * the screen: they are deleted once `keepNewTurn` is called.
     */
    beginRun(
      conversationId: string,
      userMessage: ChatUserMessage,
      assistantMessage: ChatAssistantMessage,
      replaceFrom?: string,
    ): void {
      const entry = getState().conversationIndex.get(conversationId);
      if (!entry) return;
      if (entry.title === getDefaultConvTitle()) generatedTitleGate.markPending(conversationId);
      const shown = getState().conversations[conversationId]?.messages ?? [];
      const remaining = messagesBefore(shown, replaceFrom);
      if (remaining.length < shown.length) {
        holdReplaced(conversationId, shown.slice(remaining.length), userMessage.loopId);
      }
      setState((state) => {
        const conversations = changeConversation(state.conversations, conversationId, (conversation) => ({
          ...conversation,
          messages: remaining,
        }));
        const turn = [userMessage, assistantMessage];
        const added = withAddedMessages({ ...state, conversations }, conversationId, turn);
        return {
          ...added,
          conversations: changeConversation(added.conversations, conversationId, (conversation) =>
            withStatus(conversation, "running"),
          ),
        };
      });
      setAgentStatus("thinking");
      persistAddedMessage(conversationId, userMessage);
      persistAddedMessage(conversationId, assistantMessage);
    },

    /** Ends the run's last message, and with it the run. */
    finishStreaming(conversationId: string, messageId: string): void {
      flushTokenBuffer(conversationId);
      releaseAbortController(conversationId);
      const finish = onAnswer((message) => ({
        ...settleRunArtifacts(message),
        isStreaming: false,
        executionDuration: frozenExecutionDuration(message.timestamp, Date.now()),
      }));
      setState((state) => ({
        conversations: changeConversation(state.conversations, conversationId, (conversation) => ({
          ...(conversation.status === "running" ? withStatus(conversation, "completed") : conversation),
          messages: changeMessage(conversation.messages, messageId, finish),
        })),
      }));
      setAgentStatus("idle");
      void conversationTodoClient.stopProgress(conversationId);
      save(conversationId, messageId);
    },

    setConversationStatus(conversationId: string, status: ChatConversation["status"]): void {
      if (getState().conversations[conversationId]?.status === status) return;
      setState((state) => ({
        conversations: changeConversation(state.conversations, conversationId, (conversation) =>
          withStatus(conversation, status),
        ),
      }));
    },

    /** The user stops the conversation's run. */
    cancelStreaming(conversationId: string): void {
      flushTokenBuffer(conversationId);
      abortRun(conversationId);
      takeBackNewTurn(conversationId);
      void conversationTodoClient.stopProgress(conversationId);
      const { conversations, thinkingStartTime } = getState();
      const conversation = conversations[conversationId];
      if (!conversation) return;
      const now = Date.now();
      const stop = onAnswer((message) => stopAnswer(message, now, thinkingStartTime));
      const messages = conversation.messages.map(stop);
      setState((state) => {
        const touched = withMetadata(state, conversationId, { updatedAt: now });
        return {
          ...touched,
          conversations: changeConversation(touched.conversations, conversationId, (current) => ({
            ...withStatus(current, "completed"),
            messages,
          })),
        };
      });
      setAgentStatus("idle");
      for (const [place, message] of messages.entries()) {
        if (message !== conversation.messages[place]) upsertMessage(conversationId, message);
      }
    },
  };
}

function withStatus(conversation: ChatConversation, status: ChatConversation["status"]): ChatConversation {
  return { ...conversation, status, completedAt: status === "completed" ? Date.now() : undefined };
}
