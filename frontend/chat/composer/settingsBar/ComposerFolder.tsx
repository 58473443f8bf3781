import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../../conversations/workspace/workspaceStore.ts";
import { FolderSelector } from "./FolderSelector.tsx";

/** Chooses the folder of the open conversation, or with null that of the next new one. */
export function ComposerFolder({ conversationId }: { conversationId: string | null }) {
  const currentPath = useWorkspaceStore((workspace) => workspace.currentPath);
  const recentPaths = useWorkspaceStore((workspace) => workspace.recentPaths);
  const select = (path: string | null) => {
    if (conversationId) useChatStore.getState().setConversationWorkspace(conversationId, path);
    useWorkspaceStore.getState().setWorkspace(path);
  };
  return (
    <FolderSelector
      currentPath={currentPath}
      recentPaths={recentPaths}
      onSelect={select}
      onClear={() => select(null)}
    />
  );
}
