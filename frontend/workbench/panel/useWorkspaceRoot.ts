import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";

/** The folder of the open conversation. On the welcome page, the one that is chosen for the next conversation. */
export function useWorkspaceRoot(): string | null {
  const ofConversation = useChatStore(
    ({ activeConversationId, conversationIndex }) =>
      conversationIndex.get(activeConversationId ?? "")?.workspacePath ?? null,
  );
  const current = useWorkspaceStore(({ currentPath }) => currentPath);
  return ofConversation ?? current;
}
