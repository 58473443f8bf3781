import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { waitForBackendChatIdle } from "../../run/backendChat.ts";
import { chatInputDraftRepository as drafts } from "../composer/drafts/ChatInputDraftRepository.ts";
import { type PinToBottom, runTurn } from "../composer/send/runTurn.ts";
import { draftOf, returnQueue } from "./returnQueuedMessage.ts";

const draining = new Map<string, Promise<void>>();

/**
 * Sends the conversation's queued messages, each as a turn of its own, while the conversation is open. Ends when
 * a turn fails or a message is refused: the others would only follow it into the same failure. Give `pinToBottom`
 * only when the user asks for it: else he may be reading further up.
 */
export async function drainQueuedMessages(conversationId: string, pinToBottom?: PinToBottom): Promise<void> {
  if (draining.has(conversationId)) return;
  const ended = Promise.withResolvers<void>();
  draining.set(conversationId, ended.promise);
  const key = drafts.keyFor(conversationId);
  try {
    while (isOpenAndIdle(conversationId)) {
      const [message] = queuedChatMessages.peek(conversationId);
      // A message that was being steered into the turn that just ended either comes back to the queue or has arrived.
      if (!message || message.steering) return;
      // Storing its photos may take seconds. Until then this copy is the only one, and survives a reload.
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
      // The turn that was in the way has failed.
      if (useChatStore.getState().conversations[conversationId]?.status === "error") return;
    }
  } finally {
    draining.delete(conversationId);
    ended.resolve();
  }
}

/** The user sends a stalled queue on. The failure shows a moment before its turn has cleared up. */
export async function resumeQueue(conversationId: string, pinToBottom?: PinToBottom): Promise<void> {
  await Promise.all([draining.get(conversationId), waitForBackendChatIdle(conversationId)]);
  await drainQueuedMessages(conversationId, pinToBottom);
}

function isOpenAndIdle(conversationId: string): boolean {
  const { activeConversationId, conversations, conversationIndex } = useChatStore.getState();
  // A side chat is open for as long as there is one.
  const isOpen = activeConversationId === conversationId || conversationIndex.get(conversationId)?.aux;
  return isOpen === true && conversations[conversationId]?.status !== "running";
}
