import { useCallback, useEffect, useSyncExternalStore } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { type QueuedChatMessage, queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import type { PinToBottom } from "../composer/send/runTurn.ts";
import { drainQueuedMessages, resumeQueue } from "./drainQueuedMessages.ts";

interface MessageQueue {
  messages: readonly QueuedChatMessage[];
  /** Sends the queued messages. Present only when the turn before them has failed: they then wait for the user. */
  resume?: () => void;
}

/** The queue of the open conversation. Its messages are sent by themselves whenever the conversation is idle. */
export function useMessageQueue(conversationId: string, pinToBottom?: PinToBottom): MessageQueue {
  const messages = useSyncExternalStore(
    queuedChatMessages.subscribe,
    useCallback(() => queuedChatMessages.peek(conversationId), [conversationId]),
  );
  const status = useChatStore(({ conversations }) => conversations[conversationId]?.status);
  const hasFailed = status === "error";
  const resume = () => void resumeQueue(conversationId, pinToBottom);
  useEffect(() => {
    if (messages.length > 0 && status !== "running" && !hasFailed) void drainQueuedMessages(conversationId);
  }, [conversationId, messages, status, hasFailed]);
  return { messages, ...(hasFailed && { resume }) };
}
