import { useChatStore } from "../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";

/** Shows a conversation, whatever the window shows now. */
export function openConversation(id: string): void {
  void useChatStore.getState().switchConversation(id);
  useSettingsStore.getState().setViewMode("chat");
}

export function openNewConversation(): void {
  useChatStore.getState().startNewConversation();
  useSettingsStore.getState().setViewMode("chat");
}
