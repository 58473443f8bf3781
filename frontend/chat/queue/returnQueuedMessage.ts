import { runStopped } from "../../conversations/chat/abortControllers.ts";
import { type QueuedChatMessage, queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { type ChatInputDraft, EMPTY_DRAFT } from "../composer/drafts/ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "../composer/drafts/ChatInputDraftRepository.ts";

export function draftOf({ text, images, files }: QueuedChatMessage): ChatInputDraft {
  return { ...EMPTY_DRAFT, text, images, files };
}

/** Takes a message out of the queue and puts it into the composer, in front of what is there. */
export function returnQueuedMessage({ conversationId, id }: QueuedChatMessage): void {
  const message = queuedChatMessages.remove(conversationId, id);
  if (message) drafts.putBack(drafts.keyFor(conversationId), draftOf(message));
}

export function returnQueue(conversationId: string): void {
  queuedChatMessages.peek(conversationId).toReversed().forEach(returnQueuedMessage);
}

// Whoever stops the work says next what he wants: what he had still written may belong to that, or be out of date.
runStopped.on(returnQueue);
