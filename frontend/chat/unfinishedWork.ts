import { useChatStore } from "../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../run/admission/QueuedChatMessageStore.ts";
import { chatInputDraftRepository } from "./composer/drafts/ChatInputDraftRepository.ts";

/** Whether the end of this page would end a task, or lose a message that waits for one. Drafts are kept. */
export function hasUnfinishedWork(): boolean {
  const { conversations, conversationIndex } = useChatStore.getState();
  return (
    Object.values(conversations).some(({ status }) => status === "running") ||
    Object.keys(conversationIndex).some((id) => queuedChatMessages.peek(id).length > 0)
  );
}

/** Whether a reload would come in between: what the user is writing outlives it, but he has to look for it. */
export function isUserBusy(): boolean {
  return hasUnfinishedWork() || chatInputDraftRepository.hasAnyContent();
}
