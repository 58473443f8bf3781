import { useChatStore } from "../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../run/admission/QueuedChatMessageStore.ts";
import { chatInputDraftRepository } from "./composer/drafts/ChatInputDraftRepository.ts";

/** Whether the end of this page would end a task, or lose something that the user has written. */
export function hasUnfinishedWork(): boolean {
  const { conversations, conversationIndex } = useChatStore.getState();
  return (
    Object.values(conversations).some(({ status }) => status === "running") ||
    Object.keys(conversationIndex).some((id) => queuedChatMessages.peek(id).length > 0) ||
    chatInputDraftRepository.hasAnyContent()
  );
}
