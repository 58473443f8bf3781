import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../settingsStore.ts";

/** A choice for one conversation; what new conversations use stays as it is. */
export function selectModelForConversation(
  providerId: string,
  modelId: string,
  conversationId: string,
): void {
  const selection = { providerId, modelId };
  useSettingsStore.getState().rememberRecentModel(selection);
  useChatStore.getState().setConversationModel(conversationId, selection);
}
