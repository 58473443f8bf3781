import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";

/**
 * The folder in which the open conversation works. On the welcome page, the folder that is chosen for the next
 * conversation.
 */
export function useWorkspaceRoot(): string | null {
  const ofConversation = useChatStore(
    ({ activeConversationId, conversationIndex }) =>
      conversationIndex.get(activeConversationId ?? "")?.workspacePath ?? null,
  );
  const current = useWorkspaceStore(({ currentPath }) => currentPath);
  return ofConversation ?? current;
}
