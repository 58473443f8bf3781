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

/** Reads the tasks and runs them from now on. Without the list no task would run, so it is asked for until it comes. */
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

/** The host's list moves slots that have passed, so whatever is due starts first. */
export function refreshTasks(): Promise<unknown> {
  schedulerEngine.tick();
  return scheduledTaskRepositoryClient.refresh();
}

/** Takes the task out at once: until the host's list comes, its run could still send something. */
function takeBack({ action, task_id: id = "" }: { action?: string; task_id?: string }): void {
  const { tasks, deleteTask, upsertTask } = useScheduleStore.getState();
  const task = tasks[id];
  if (action === "delete") deleteTask(id);
  else if (action === "pause" && task) upsertTask({ ...task, status: "paused" });
}
