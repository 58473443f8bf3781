import { create } from "zustand";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { findNextActiveConversation } from "../../conversations/chat/conversationActions.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { openConversation, openNewConversation } from "../openConversation.ts";

const UNDO_MS = 5000;

/** The conversation that is deleted for the user, but can still be brought back. No list shows it. */
export const usePendingDelete = create<{ conversationId: string | null }>()(() => ({ conversationId: null }));

let timer: ReturnType<typeof setTimeout> | undefined;
let toastId = "";
onFlush(finishDeletion);

/** Takes the conversation away; all that belongs to it stays until the time for an undo is over. */
export function deleteConversationWithUndo(id: string): void {
  finishDeletion();
  const { conversationIndex, conversations, activeConversationId, cancelStreaming } = useChatStore.getState();
  const entry = conversationIndex[id];
  if (!entry) return;
  // The row goes, and the keyboard with it: Undo would be too many presses away.
  const byKeyboard = document.activeElement?.matches(":focus-visible:is(button, [role=menuitem])");
  // The agent does not go on working for what the user has thrown away.
  if (conversations[id]?.status === "running") cancelStreaming(id);
  usePendingDelete.setState({ conversationId: id });
  timer = setTimeout(finishDeletion, UNDO_MS);
  const wasOpen = activeConversationId === id;
  if (wasOpen) openNeighbour(id);
  const { sidebar } = getI18n();
  toastId = useToastStore.getState().addToast({
    type: "info",
    title: sidebar.deleted,
    message: displayTitle(entry),
    duration: UNDO_MS,
    actions: [
      { label: sidebar.undoDelete, onClick: () => undoDeletion(id, wasOpen), takesFocus: byKeyboard },
    ],
  });
}

function openNeighbour(id: string): void {
  const neighbour = findNextActiveConversation(useChatStore.getState().conversationIndex, id);
  if (neighbour) openConversation(neighbour);
  else openNewConversation();
}

function undoDeletion(id: string, wasOpen: boolean): void {
  if (usePendingDelete.getState().conversationId !== id) return;
  endHold();
  if (wasOpen) openConversation(id);
}

function finishDeletion(): void {
  const { conversationId } = usePendingDelete.getState();
  endHold();
  if (conversationId) useChatStore.getState().deleteConversation(conversationId);
}

function endHold(): void {
  clearTimeout(timer);
  if (document.activeElement?.closest("[role=alert]"))
    document.querySelector<HTMLElement>(".composer-editor")?.focus();
  useToastStore.getState().removeToast(toastId);
  usePendingDelete.setState({ conversationId: null });
}
