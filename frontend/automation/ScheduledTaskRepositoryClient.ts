import { createSchedule, listSchedules, removeSchedule, updateSchedule } from "../../shared/api/schedules.ts";
import type { NewScheduledTask, ScheduledTask, ScheduledTaskPatch } from "../../shared/schedule.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { projectRegistrySync, useProjectStore } from "../conversations/projects/projectStore.ts";
import { callRoute } from "../shell/api/localApi.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const log = createLogger("Schedules");

/** Changes tasks on the host, and puts its answers into the store. A call that fails leaves the store as it was. */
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

  /** A member that is there but undefined is removed from the task. */
  update(id: string, patch: ScheduledTaskPatch): Promise<ScheduledTask> {
    // JSON would leave it out.
    const sent = Object.fromEntries(Object.entries(patch).map(([name, value]) => [name, value ?? null]));
    return this.#inTurn(async () => this.#take(await callRoute(updateSchedule, { ...sent, id })));
  }

  remove(id: string): Promise<void> {
    return this.#inTurn(async () => {
      await callRoute(removeSchedule, { id });
      useScheduleStore.getState().deleteTask(id);
    });
  }

  /** Sends what the page has recorded of the task's runs, and nothing that somebody may have edited meanwhile. */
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

  /** One after another: an older answer that comes later would undo what the user has just done. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work);
    this.#last = result.catch(() => {});
    return result;
  }
}

export const scheduledTaskRepositoryClient = new ScheduledTaskRepositoryClient();

/** The host registers projects for the tasks' folders. */
async function synchronizeWorkspaceProjects(expandProjectId?: string): Promise<void> {
  // The task itself is stored, so its caller must not try again.
  await projectRegistrySync.synchronize().catch((error) => log.warn("The projects could not be read", error));
  if (!expandProjectId) return;
  const { projects, expandedProjectIds, toggleExpanded } = useProjectStore.getState();
  if (projects[expandProjectId] && !expandedProjectIds.includes(expandProjectId))
    toggleExpanded(expandProjectId);
}

/** Files the conversations of runs under the task's project, unless the user has taken one out of it. */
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
