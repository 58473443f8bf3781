import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { chatInputDraftRepository } from "../composer/drafts/ChatInputDraftRepository.ts";

/** Asks first while that would end a task or lose something that the user has written. */
export async function quitProgram(): Promise<void> {
  const { quit, quitQuestion } = getI18n().common;
  const question = { variant: "danger", title: quit, message: quitQuestion, confirmText: quit } as const;
  if (hasUnfinishedWork() && !(await frontendConfirmationService.confirm(question))) return;
  await window.__TAVOAGENT_BACKEND__?.appExit();
}

function hasUnfinishedWork(): boolean {
  const { conversations, conversationIndex } = useChatStore.getState();
  return (
    Object.values(conversations).some(({ status }) => status === "running") ||
    Object.keys(conversationIndex).some((id) => queuedChatMessages.peek(id).length > 0) ||
    chatInputDraftRepository.hasAnyContent()
  );
}
