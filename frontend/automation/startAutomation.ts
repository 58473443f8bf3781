import { RetryingTask } from "../conversations/storage/RetryingTask.ts";
import { scheduledTasksChanged } from "../run/pageEvents.ts";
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
  const stopFollowing = scheduledTasksChanged.on(() => reading.schedule());
  reading.schedule();
  await reading
    .flush()
    .catch((error) => log.warn("scheduled task repository synchronization failed:", error));
  const leftWaiting = readLeftWaiting();
  schedulerEngine.start();
  const takeBack = provideToRuns({
    hasScheduledTasks: () =>
      Object.values(useScheduleStore.getState().tasks).some(({ nextRunAt }) => nextRunAt),
  });
  tellOfMissedTasks(leftWaiting);
  return () => {
    takeBack();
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
