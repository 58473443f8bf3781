import type { Project } from "../../../shared/api/projects.ts";
import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { revealItemInDir } from "../../shell/desktopBridge/shell.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { openCreateProjectDialog } from "../chatDialogs.ts";

const log = createLogger("projects");

export function startTaskInProject({ id, workspacePath }: Project): void {
  const { expandedProjectIds, toggleExpanded, touchProject } = useProjectStore.getState();
  useChatStore.getState().createConversation(workspacePath, { projectId: id });
  if (!expandedProjectIds.includes(id)) toggleExpanded(id);
  touchProject(id);
  useSettingsStore.getState().setViewMode("chat");
}

export function showProjectInFolder({ workspacePath }: Project): void {
  revealItemInDir(workspacePath).catch((error) => log.warn("The folder could not be shown", error));
}

/** Takes the project off the list. Its folder and its conversations stay. */
export function deleteProject({ id }: Project): void {
  const { conversationIndex, setConversationProject } = useChatStore.getState();
  for (const entry of conversationIndex.values())
    if (entry.projectId === id) setConversationProject(entry.id);
  useProjectStore.getState().deleteProject(id);
}

/** Offers to make a project of the folder. `conversation` is given when this was chosen in a conversation's menu. */
export function promoteToProject(folder: string, conversation?: ConversationIndexEntry): void {
  // A temporary folder's name is only a date, so the conversation's title is proposed instead.
  const presetName =
    conversation && isAutoCreatedScratchWorkspace(folder) ? displayTitle(conversation) : baseName(folder);
  openCreateProjectDialog({
    presetMode: "existing-folder",
    presetFolder: folder,
    presetName,
    preserveActiveConversation: true,
  });
}
