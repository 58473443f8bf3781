import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { useChatStore } from "../chat/chatStore.ts";
import { conversationIndexComplete } from "../index/conversationIndex.ts";
import { projectOfChatsIn, projectRegistrySync, useProjectStore } from "./projectStore.ts";

const log = createLogger("projects");

/** Reads the projects from the host, and stores their changes from now on. */
export async function startProjects(): Promise<() => void> {
  const stops = [
    useProjectStore.subscribe(() => projectRegistrySync.changed()),
    onFlush(() => projectRegistrySync.flush()),
  ];
  await projectRegistrySync
    .synchronize()
    .catch((error) => log.warn("The projects could not be read yet", error));
  void conversationIndexComplete().then(() => {
    const filed = backfillProjectIds();
    if (filed > 0) log.info(`Backfilled projectId for ${filed} conversation(s)`);
  });
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * Files conversations under the project of their folder. This concerns those that have no project, or one that was
 * merged into another project of the same folder. Gives how many it has filed.
 */
export function backfillProjectIds(): number {
  const { projects } = useProjectStore.getState();
  const { conversationIndex, setConversationProject } = useChatStore.getState();
  let filed = 0;
  for (const entry of conversationIndex.values()) {
    const { id, projectId, workspacePath, scheduledTaskId, triggerId } = entry;
    if (entry.removedFromProject) continue;
    if (!workspacePath || scheduledTaskId || triggerId || (projectId && projects[projectId])) continue;
    const project = projectOfChatsIn(workspacePath);
    if (!project) continue;
    setConversationProject(id, project.id);
    filed++;
  }
  return filed;
}
