import {
  computeScheduledTaskNextRun,
  isOver,
  type ScheduledTask,
  type ScheduledTaskRun,
} from "../../shared/schedule.ts";

const MAX_RUNS_PER_TASK = 20;

/** Combines the host's record of a task (`incoming`) with the runs that the page has recorded in the meantime. */
export function mergeTask(stored: ScheduledTask | undefined, incoming: ScheduledTask): ScheduledTask {
  const now = Date.now();
  const runs = mergeRuns(stored?.runs ?? [], incoming.runs);
  const isScheduledAsBefore =
    stored !== undefined &&
    stored.status === incoming.status &&
    JSON.stringify(stored.schedule) === JSON.stringify(incoming.schedule);
  const known = [incoming.nextRunAt, isScheduledAsBefore ? stored.nextRunAt : undefined];
  return {
    ...incoming,
    runs,
    totalRuns: Math.max(incoming.totalRuns, stored?.totalRuns ?? 0, runs.length),
    lastRunAt: latest(incoming.lastRunAt, stored?.lastRunAt, runs[0]?.startedAt),
    nextRunAt:
      known.find((time) => time !== undefined && time > now) ??
      (isOver(incoming) ? undefined : computeScheduledTaskNextRun(incoming.schedule, incoming.status, now)),
  };
}

/** Merges two lists of runs, newest first. If both have the same run, the later state counts. */
export function mergeRuns(
  existing: readonly ScheduledTaskRun[],
  incoming: readonly ScheduledTaskRun[],
): ScheduledTaskRun[] {
  const merged = new Map<string, ScheduledTaskRun>();
  for (const run of [...existing, ...incoming]) {
    const kept = merged.get(run.id);
    if (!kept || timeOf(run) >= timeOf(kept)) merged.set(run.id, run);
  }
  return newestRuns([...merged.values()].sort((a, b) => b.startedAt - a.startedAt));
}

export function newestRuns(runs: readonly ScheduledTaskRun[]): ScheduledTaskRun[] {
  return runs.slice(0, MAX_RUNS_PER_TASK);
}

function timeOf({ completedAt, startedAt }: ScheduledTaskRun): number {
  return completedAt ?? startedAt;
}

function latest(...times: (number | undefined)[]): number | undefined {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? Math.max(...known) : undefined;
}
