import { create } from "zustand";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { findNextActiveConversation } from "../../conversations/chat/conversationActions.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { openConversation, openNewConversation } from "../openConversation.ts";

const UNDO_MS = 5000;

/**
 * The conversations that are deleted for the user, each with the toast that can still bring it back. No list shows them.
 */
export const usePendingDeletes = create<ReadonlyMap<string, string>>()(() => new Map());

const pendingIds = () => [...usePendingDeletes.getState().keys()];
onFlush(() => pendingIds().forEach(finishDeletion));
useToastStore.subscribe(({ toasts }) => {
  const shown = new Set(toasts.map(({ id }) => id));
  for (const [id, toastId] of usePendingDeletes.getState()) if (!shown.has(toastId)) finishDeletion(id);
});

/** Takes the conversation away; all that belongs to it stays until the time for an undo is over. */
export function deleteConversationWithUndo(id: string): void {
  const { conversationIndex, conversations, activeConversationId, cancelStreaming } = useChatStore.getState();
  const entry = conversationIndex.get(id);
  if (!entry || usePendingDeletes.getState().has(id)) return;
  // The row goes, and the keyboard with it: Undo would be too many presses away.
  const byKeyboard = document.activeElement?.matches(":focus-visible:is(button, [role=menuitem])");
  // The agent does not go on working for what the user has thrown away.
  if (conversations[id]?.status === "running") cancelStreaming(id);
  const wasOpen = activeConversationId === id;
  const { sidebar } = getI18n();
  const toastId = useToastStore.getState().addToast({
    type: "info",
    title: sidebar.deleted,
    message: displayTitle(entry),
    duration: UNDO_MS,
    actions: [
      { label: sidebar.undoDelete, onClick: () => undoDeletion(id, wasOpen), takesFocus: byKeyboard },
    ],
  });
  usePendingDeletes.setState(new Map(usePendingDeletes.getState()).set(id, toastId), true);
  if (wasOpen) openNeighbour(id);
}

function openNeighbour(id: string): void {
  const left = new Map(useChatStore.getState().conversationIndex);
  for (const other of pendingIds()) if (other !== id) left.delete(other);
  const neighbour = findNextActiveConversation(left, id);
  if (neighbour) openConversation(neighbour);
  else openNewConversation();
}

function undoDeletion(id: string, wasOpen: boolean): void {
  endHold(id);
  if (wasOpen) openConversation(id);
}

function finishDeletion(id: string): void {
  endHold(id);
  useChatStore.getState().deleteConversation(id);
}

function endHold(id: string): void {
  const pending = new Map(usePendingDeletes.getState());
  const toastId = pending.get(id) ?? "";
  pending.delete(id);
  usePendingDeletes.setState(pending, true);
  if (document.activeElement?.closest("[role=alert]")?.id === toastId)
    document.querySelector<HTMLElement>(".composer-editor")?.focus();
  useToastStore.getState().removeToast(toastId);
}
