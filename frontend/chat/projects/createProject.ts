import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { safeFilename } from "../../conversations/share/safeFilename.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { mkdir } from "../../shell/desktopBridge/fileSystem.ts";
import { documentDir, resolve } from "../../shell/desktopBridge/paths.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { projectDialogTexts } from "../../shell/i18n/texts/projectDialogs.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { chatInputDraftRepository as drafts } from "../composer/drafts/ChatInputDraftRepository.ts";
import { runTurn } from "../composer/send/runTurn.ts";
import type { FolderMode, ProjectPresets } from "./ProjectPresets.ts";
import { buildProjectSetupPrompt } from "./setupPrompt.ts";

const log = createLogger("project-setup");

export const defaultProjectsFolder = async () => resolve(await documentDir(), "TavoAgent");

/** The path of the new folder for a project of this name. */
export function scratchFolder(projectsFolder: string, name: string): string {
  const separator = projectsFolder.startsWith("/") ? "/" : "\\";
  return projectsFolder + separator + safeFilename(name);
}

interface NewProject extends ProjectPresets {
  /** `name` and `requirements` come without blanks at their ends. */
  name: string;
  requirements: string;
  mode: FolderMode;
  chosenFolder: string;
}

/**
 * Makes the project and opens its first conversation. There the agent then writes the project's rules, for which this
 * function does not wait.
 */
export async function createProject(project: NewProject): Promise<void> {
  const { name, requirements, mode, chosenFolder, presentation } = project;
  const workspacePath = mode === "scratch" ? await makeScratchFolder(name) : chosenFolder;
  if (!workspacePath) throw new Error("Project folder is required");
  const projectId = useProjectStore.getState().createProject({
    name,
    workspacePath,
    kind: presentation ?? "project",
    description: presentation && requirements,
  });

  const chat = useChatStore.getState();
  const adopted = [...chat.conversationIndex.values()].filter(
    (entry) => entry.workspacePath === workspacePath && !entry.projectId,
  );
  for (const { id } of adopted) chat.setConversationProject(id, projectId);
  const kept = project.preserveActiveConversation
    ? adopted.find(({ id }) => id === chat.activeConversationId)
    : undefined;
  if (kept) useWorkspaceStore.getState().setWorkspace(workspacePath);
  const conversationId = kept?.id ?? chat.createConversation(workspacePath, { projectId });
  if (!project.stayOnCurrentPage) useSettingsStore.getState().setViewMode("chat");

  if (!requirements) return;
  if (!kept) chat.renameConversation(conversationId, getTexts(projectDialogTexts).setupTitle);
  void runSetupTask(conversationId, buildProjectSetupPrompt(name, requirements), workspacePath);
}

async function makeScratchFolder(name: string): Promise<string> {
  // A folder cannot have a name that is made only of dots and blanks.
  if (/^[. ]+$/.test(name)) throw new Error(getTexts(projectDialogTexts).nameOfDots);
  const folder = scratchFolder(await defaultProjectsFolder(), name);
  await mkdir(folder, { recursive: true });
  return folder;
}

async function runSetupTask(conversationId: string, text: string, workspacePath: string): Promise<void> {
  const outcome = await runTurn(conversationId, { text, images: [], files: [], workspacePath });
  if (outcome === "completed") return;
  log.warn("Automatic AGENTS.md task failed:", outcome);
  if (outcome === "failed") return;
  // The setup task was never sent, and its text is stored nowhere else. So the user finds it in the composer.
  const draftKey = drafts.keyFor(conversationId);
  drafts.change(draftKey, { text: [drafts.read(draftKey).text, text].filter(Boolean).join("\n\n") });
  const { setupWaits, setupWaitsHint } = getTexts(projectDialogTexts);
  useToastStore
    .getState()
    .addToast({ type: "warning", title: setupWaits, message: setupWaitsHint, duration: 8000 });
}
