import { createExpertConversationMode } from "../../../../shared/run.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../../conversations/workspace/workspaceStore.ts";
import { queuedChatMessages } from "../../../run/admission/QueuedChatMessageStore.ts";
import { drainQueuedMessages } from "../../queue/drainQueuedMessages.ts";
import { type ChatInputDraft, EMPTY_DRAFT } from "../drafts/ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "../drafts/ChatInputDraftRepository.ts";
import { composeMessage } from "./composeMessage.ts";
import { type OutgoingMessage, type PinToBottom, runTurn } from "./runTurn.ts";

/**
 * Takes the draft out of the composer and sends it; with null it begins a conversation. A message that is not accepted
 * goes into the queue when the conversation is busy, and otherwise back into the composer.
 */
export async function sendDraft(conversationId: string | null, pinToBottom?: PinToBottom): Promise<void> {
  const key = drafts.keyFor(conversationId);
  const draft = drafts.read(key);
  const message = { text: composeMessage(draft), images: draft.images, files: draft.files };
  if (!message.text && message.images.length === 0 && message.files.length === 0) return;
  drafts.delete(key);
  await send(conversationId, draft, message, pinToBottom);
}

/** Sends a text that was not written in the composer, whose draft stays as it is. */
export async function sendText(conversationId: string | null, typed: string): Promise<void> {
  const text = typed.trim();
  if (text) await send(conversationId, { ...EMPTY_DRAFT, text }, { text, images: [], files: [] });
}

async function send(
  conversationId: string | null,
  draft: ChatInputDraft,
  message: OutgoingMessage,
  pinToBottom?: PinToBottom,
): Promise<void> {
  if (conversationId && isRunning(conversationId)) enqueue(conversationId, message);
  else await sendNow(conversationId ?? beginConversation(), draft, message, pinToBottom);
}

async function sendNow(
  conversationId: string,
  draft: ChatInputDraft,
  message: OutgoingMessage,
  pinToBottom?: PinToBottom,
): Promise<void> {
  const key = drafts.keyFor(conversationId);
  drafts.enterOutgoing(key, draft);
  const outcome = await runTurn(conversationId, message, pinToBottom, () => drafts.leaveOutgoing(key));
  drafts.leaveOutgoing(key);
  if (outcome === "busy") enqueue(conversationId, message);
  else if (outcome === "refused") drafts.putBack(key, draft);
  // Send the queued messages from here too: if the window shows another screen by now, there is no composer that would
  // do it.
  else if (outcome === "completed") await drainQueuedMessages(conversationId);
}

function beginConversation(): string {
  const { pendingAgentName, createConversation } = useChatStore.getState();
  return createConversation(useWorkspaceStore.getState().currentPath, {
    ...(pendingAgentName && {
      executionMode: createExpertConversationMode(pendingAgentName, pendingAgentName),
    }),
  });
}

function isRunning(conversationId: string): boolean {
  return useChatStore.getState().conversations[conversationId]?.status === "running";
}

function enqueue(conversationId: string, { text, images, files }: OutgoingMessage): void {
  const workspacePath = useChatStore.getState().conversationIndex.get(conversationId)?.workspacePath;
  queuedChatMessages.enqueue({
    conversationId,
    text,
    images: [...images],
    files: [...files],
    ...(workspacePath && { workspacePath }),
  });
}
