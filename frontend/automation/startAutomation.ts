import { RetryingTask } from "../conversations/storage/RetryingTask.ts";
import { toolCallSucceeded } from "../run/pageEvents.ts";
import { provideToRuns } from "../run/runSources.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { readLeftWaiting, schedulerEngine } from "./SchedulerEngine.ts";
import { useScheduleStore } from "./scheduleStore.ts";
import { tellOfMissedTasks } from "./tellOfMissedTasks.ts";

const log = createLogger("App");

/**
 * Reads the tasks from the host and begins to run them. If the list can't be read, it is asked for again until it
 * comes, since no task could run without it.
 */
export async function startAutomation(): Promise<Stop> {
  const reading = new RetryingTask(refreshTasks, 0);
  const stopFollowing = toolCallSucceeded.on(({ name, input }) => {
    if (name !== "manage_scheduled_task") return;
    takeBack(input as { action?: string; task_id?: string });
    reading.schedule();
  });
  reading.schedule();
  await reading
    .flush()
    .catch((error) => log.warn("scheduled task repository synchronization failed:", error));
  const leftWaiting = readLeftWaiting();
  schedulerEngine.start();
  const withdraw = provideToRuns({
    hasScheduledTasks: () =>
      Object.values(useScheduleStore.getState().tasks).some(({ nextRunAt }) => nextRunAt),
  });
  tellOfMissedTasks(leftWaiting);
  return () => {
    withdraw();
    stopFollowing();
    void reading.cancel();
    schedulerEngine.stop();
  };
}

/**
 * Due tasks are started before the list is read: in the host's list, a time that has passed is already replaced by the
 * next one.
 */
export function refreshTasks(): Promise<unknown> {
  schedulerEngine.tick();
  return scheduledTaskRepositoryClient.refresh();
}

/**
 * If the agent has deleted or paused a task, the store follows at once. Until the host's new list comes, a run of the
 * task could otherwise still send something.
 */
function takeBack({ action, task_id: id = "" }: { action?: string; task_id?: string }): void {
  const { tasks, deleteTask, upsertTask } = useScheduleStore.getState();
  const task = tasks[id];
  if (action === "delete") deleteTask(id);
  else if (action === "pause" && task) upsertTask({ ...task, status: "paused" });
}
