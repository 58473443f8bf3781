import type { ScheduledTask } from "../../shared/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { runScheduledTask } from "./runScheduledTask.ts";
import { useScheduleStore } from "./scheduleStore.ts";

/** Also for a time that has passed. */
const MIN_TIMER_MS = 250;
/** Also when nothing is due: a timer stands still while the computer sleeps. */
const MAX_TIMER_MS = 30_000;

const log = createLogger("Scheduler");

/** Starts each task when it is due, and never twice at once. One timer serves them all. */
export class SchedulerEngine {
  readonly #run: (task: ScheduledTask) => Promise<void>;
  readonly #runningTasks = new Set<string>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsubscribe: (() => void) | undefined;

  /** `run` must record the run in the store before it first waits; it never fails. */
  constructor(run: (task: ScheduledTask) => Promise<void>) {
    this.#run = run;
  }

  start(): void {
    if (this.#unsubscribe) return;
    this.#unsubscribe = useScheduleStore.subscribe(() => this.#scheduleNextTick());
    this.tick();
  }

  /** Runs that are under way go on. */
  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    clearTimeout(this.#timer);
  }

  /** Looks for due tasks and starts them. */
  tick(): void {
    if (!this.#unsubscribe) return;
    for (const task of useScheduleStore.getState().getDueTasks(Date.now())) {
      if (!this.isTaskRunning(task.id)) void this.#execute(task);
    }
    this.#scheduleNextTick();
  }

  /** Runs a task whatever its status and schedule; resolves when the run has ended. */
  async runNow(taskId: string): Promise<void> {
    const task = useScheduleStore.getState().tasks[taskId];
    if (!task) log.warn(`Task not found: ${taskId}`);
    else if (this.isTaskRunning(taskId)) log.warn(`Task already running: ${taskId}`);
    else await this.#execute(task);
  }

  isTaskRunning(taskId: string): boolean {
    return this.#runningTasks.has(taskId);
  }

  async #execute(task: ScheduledTask): Promise<void> {
    this.#runningTasks.add(task.id);
    const ended = this.#run(task);
    // A window that is about to go stops its runs, and their outcome must still reach the host.
    const release = onFlush(() => ended);
    await ended;
    release();
    this.#runningTasks.delete(task.id);
    this.#scheduleNextTick();
  }

  #scheduleNextTick(): void {
    if (!this.#unsubscribe) return;
    clearTimeout(this.#timer);
    const times = Object.values(useScheduleStore.getState().tasks).flatMap(({ id, status, nextRunAt }) =>
      status === "active" && nextRunAt !== undefined && !this.isTaskRunning(id) ? nextRunAt : [],
    );
    const delay = Math.min(...times) - Date.now();
    this.#timer = setTimeout(() => this.tick(), Math.min(Math.max(delay, MIN_TIMER_MS), MAX_TIMER_MS));
  }
}

export const schedulerEngine = new SchedulerEngine(runScheduledTask);
