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

// When the user stops a run, its queued messages go back into the composer. He will now say what he wants instead, and
// may need their text for that, or not want it any more.
runStopped.on(returnQueue);
