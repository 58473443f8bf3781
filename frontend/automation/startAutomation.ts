import { scheduledTasksChanged } from "../run/pageEvents.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { schedulerEngine } from "./SchedulerEngine.ts";

const log = createLogger("App");

/** Reads the tasks and runs them from now on. */
export async function startAutomation(): Promise<Stop> {
  const stopFollowing = scheduledTasksChanged.on(() => void synchronizeTasks());
  await synchronizeTasks();
  schedulerEngine.start();
  return () => {
    stopFollowing();
    schedulerEngine.stop();
  };
}

function synchronizeTasks(): Promise<unknown> {
  return refreshTasks().catch((error) =>
    log.warn("scheduled task repository synchronization failed:", error),
  );
}

/** The host's list moves slots that have passed, so whatever is due starts first. */
export function refreshTasks(): Promise<unknown> {
  schedulerEngine.tick();
  return scheduledTaskRepositoryClient.refresh();
}
