import { createSchedule, listSchedules, removeSchedule, updateSchedule } from "../../shared/api/schedules.ts";
import type { NewScheduledTask, ScheduledTask, ScheduledTaskPatch } from "../../shared/schedule.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { projectRegistrySync, useProjectStore } from "../conversations/projects/projectStore.ts";
import { callRoute } from "../shell/api/localApi.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const log = createLogger("Schedules");

/**
 * Changes the scheduled tasks on the host, and puts the host's answers into the store. If a call fails, the store stays
 * as it was.
 */
export class ScheduledTaskRepositoryClient {
  #last: Promise<unknown> = Promise.resolve();

  refresh(): Promise<ScheduledTask[]> {
    return this.#inTurn(async () => {
      const tasks = await callRoute(listSchedules, { isPageNew: !useScheduleStore.getState().isLoaded });
      await synchronizeWorkspaceProjects();
      useScheduleStore.getState().replaceTasks(tasks);
      attachRunConversations(tasks);
      return tasks;
    });
  }

  create(data: Partial<NewScheduledTask>): Promise<ScheduledTask> {
    return this.#inTurn(async () => this.#take(await callRoute(createSchedule, data)));
  }

  /** A member of `patch` that is present but undefined is removed from the task. */
  update(id: string, patch: ScheduledTaskPatch): Promise<ScheduledTask> {
    // JSON leaves out undefined members, so `null` tells the host to remove them.
    const sent = Object.fromEntries(Object.entries(patch).map(([name, value]) => [name, value ?? null]));
    return this.#inTurn(async () => this.#take(await callRoute(updateSchedule, { ...sent, id })));
  }

  remove(id: string): Promise<void> {
    return this.#inTurn(async () => {
      await callRoute(removeSchedule, { id });
      useScheduleStore.getState().deleteTask(id);
    });
  }

  /**
   * Sends only the record of the task's runs, which this page keeps. The other members may have been edited elsewhere
   * in the meantime.
   */
  persistSnapshot({ id, runs, totalRuns, lastRunAt }: ScheduledTask): Promise<ScheduledTask> {
    return this.update(id, { runs, totalRuns, lastRunAt });
  }

  async #take(task: ScheduledTask): Promise<ScheduledTask> {
    const { tasks, upsertTask } = useScheduleStore.getState();
    const before = tasks[task.id];
    const isAsBefore =
      before?.projectId === task.projectId &&
      before.workspacePath === task.workspacePath &&
      before.name === task.name &&
      useProjectStore.getState().projects[task.projectId];
    if (!isAsBefore) await synchronizeWorkspaceProjects(task.projectId);
    upsertTask(task);
    attachRunConversations([task]);
    return task;
  }

  /**
   * Calls the host for one change after another. If an older answer came after a newer one, it would undo in the store
   * what the user has just changed.
   */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work);
    this.#last = result.catch(() => {});
    return result;
  }
}

export const scheduledTaskRepositoryClient = new ScheduledTaskRepositoryClient();

/** Reads the projects again, because the host may have created one for the task's folder. */
async function synchronizeWorkspaceProjects(expandProjectId?: string): Promise<void> {
  // A failure is only logged. The host has already saved the task, so the caller must not take it for lost and try
  // again.
  await projectRegistrySync.synchronize().catch((error) => log.warn("The projects could not be read", error));
  if (!expandProjectId) return;
  const { projects, expandedProjectIds, toggleExpanded } = useProjectStore.getState();
  if (projects[expandProjectId] && !expandedProjectIds.includes(expandProjectId))
    toggleExpanded(expandProjectId);
}

/** Puts the conversations of a task's runs into its project, except for those that the user has taken out of it. */
function attachRunConversations(tasks: readonly ScheduledTask[]): void {
  const { conversationIndex, setConversationProject } = useChatStore.getState();
  for (const { projectId, runs } of tasks) {
    for (const { conversationId } of runs) {
      const entry = conversationIndex.get(conversationId);
      if (entry && !entry.removedFromProject && entry.projectId !== projectId) {
        setConversationProject(conversationId, projectId);
      }
    }
  }
}
