import { Download, FolderInput, FolderMinus, Pencil, Pin, PinOff, Trash2 } from "lucide-react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { ContextMenu } from "../../shell/ui/ContextMenu.tsx";
import { openExportDialog } from "../chatDialogs.ts";
import { promoteToProject } from "../projects/projectCommands.ts";

interface ConversationContextMenuProps {
  conversationId: string;
  x: number;
  y: number;
  onClose: () => void;
  onRename: () => void;
  onDelete: () => void;
}

export function ConversationContextMenu({
  conversationId,
  onRename,
  onDelete,
  ...menu
}: ConversationContextMenuProps) {
  const { t } = useI18n();
  const entry = useChatStore(({ conversationIndex }) => conversationIndex.get(conversationId));
  if (!entry) return null;
  const { pin, unpin, rename } = t.sidebar;
  const { projectId, workspacePath } = entry;
  const projectItem = projectId
    ? {
        label: t.project.removeFrom,
        icon: FolderMinus,
        onClick: () => useChatStore.getState().setConversationProject(conversationId),
      }
    : workspacePath && {
        label: t.project.convertTo,
        icon: FolderInput,
        onClick: () => promoteToProject(workspacePath, entry),
      };
  return (
    <ContextMenu
      {...menu}
      items={[
        {
          label: entry.pinned ? unpin : pin,
          icon: entry.pinned ? PinOff : Pin,
          onClick: () => useChatStore.getState().toggleConversationPin(conversationId),
        },
        { label: rename, icon: Pencil, onClick: onRename },
        { label: t.sidebar.export, icon: Download, onClick: () => openExportDialog(conversationId) },
        ...(projectItem ? [projectItem] : []),
        { label: t.common.delete, icon: Trash2, onClick: onDelete, danger: true, separatorBefore: true },
      ]}
    />
  );
}
