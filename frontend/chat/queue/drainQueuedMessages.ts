import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { waitForBackendChatIdle } from "../../run/backendChat.ts";
import { chatInputDraftRepository as drafts } from "../composer/drafts/ChatInputDraftRepository.ts";
import { type PinToBottom, runTurn } from "../composer/send/runTurn.ts";
import { draftOf, returnQueue } from "./returnQueuedMessage.ts";

const draining = new Map<string, Promise<void>>();

/**
 * Sends the conversation's queued messages, each as a turn of its own, while the conversation is open. Stops when a
 * turn fails or a message is refused, since the others would probably fail in the same way. Give `pinToBottom` only
 * when the user has asked for this: otherwise he may be reading further up.
 */
export async function drainQueuedMessages(conversationId: string, pinToBottom?: PinToBottom): Promise<void> {
  if (draining.has(conversationId)) return;
  const ended = Promise.withResolvers<void>();
  draining.set(conversationId, ended.promise);
  const key = drafts.keyFor(conversationId);
  try {
    while (isOpenAndIdle(conversationId)) {
      const [message] = queuedChatMessages.peek(conversationId);
      // This message was being fed into the turn that has just ended. Either the turn took it, or it will come back to
      // the queue.
      if (!message || message.steering) return;
      // Keep a copy that survives a reload. Storing the message's photos may take seconds, in which it is neither in
      // the queue nor in the conversation.
      drafts.enterOutgoing(key, draftOf(message));
      queuedChatMessages.dequeue(conversationId);
      const outcome = await runTurn(conversationId, message, pinToBottom, () => drafts.leaveOutgoing(key));
      if (outcome === "busy" || outcome === "refused") {
        queuedChatMessages.prepend(message);
        drafts.leaveOutgoing(key);
      }
      if (outcome === "refused") returnQueue(conversationId);
      if (outcome === "refused" || outcome === "failed") return;
      await waitForBackendChatIdle(conversationId);
      // The conversation was busy with another turn, and that one has failed: stop here too.
      if (useChatStore.getState().conversations[conversationId]?.status === "error") return;
    }
  } finally {
    draining.delete(conversationId);
    ended.resolve();
  }
}

/**
 * The user sends a queue that has stopped after a failed turn. The failure is shown a moment before that turn has
 * ended, so this waits for its end first.
 */
export async function resumeQueue(conversationId: string, pinToBottom?: PinToBottom): Promise<void> {
  await Promise.all([draining.get(conversationId), waitForBackendChatIdle(conversationId)]);
  await drainQueuedMessages(conversationId, pinToBottom);
}

function isOpenAndIdle(conversationId: string): boolean {
  const { activeConversationId, conversations, conversationIndex } = useChatStore.getState();
  // A side chat (`aux`) counts as open for as long as it exists.
  const isOpen = activeConversationId === conversationId || conversationIndex.get(conversationId)?.aux;
  return isOpen === true && conversations[conversationId]?.status !== "running";
}
