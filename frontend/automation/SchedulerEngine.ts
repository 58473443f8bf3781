import { TAB_ENTERED } from "../../shared/pages.ts";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { pageStorage } from "../conversations/storage/pageStorage.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { runScheduledTask } from "./runScheduledTask.ts";
import { useScheduleStore } from "./scheduleStore.ts";

/** Also for a time that has passed. */
const MIN_TIMER_MS = 250;
/** Also when nothing is due: a timer stands still while the computer sleeps. */
const MAX_TIMER_MS = 30_000;

/** Most tasks are due at nine, the default, and model vendors refuse too many requests at once. */
const MOST_AT_ONCE = 3;
/** A run may go on for hours. It keeps others back for as long as usual ones take. */
const LONGEST_TURN_MS = 10 * 60_000;

const WAITING_KEY = "tavo-waiting-tasks";

const log = createLogger("Scheduler");

/** Starts each task when it is due, and never twice at once. One timer serves them all. */
export class SchedulerEngine {
  readonly #run: typeof runScheduledTask;
  /** The running tasks, each with the time at which it began. */
  readonly #runningTasks = new Map<string, number>();
  /** Due, and kept back by others. The host's list may have moved their slots meanwhile. */
  readonly #waitingTasks = new Set<string>();
  /** When it last looked for due tasks, and how far the clock was from the world's. */
  #lastLook = { time: Date.now(), zone: new Date().getTimezoneOffset() };
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsubscribe: (() => void) | undefined;

  /** `run` must record the run in the store before it first waits; it never fails. */
  constructor(run: typeof runScheduledTask) {
    this.#run = run;
  }

  start(): void {
    if (this.#unsubscribe) return;
    const stops = [
      useScheduleStore.subscribe(() => this.#scheduleNextTick()),
      // The runs end as the page goes, and no other may begin in their place.
      onFlush(() => this.stop()),
      // The new tab runs the tasks from now on.
      realtimeClient.on(TAB_ENTERED, () => this.stop()),
    ];
    this.#unsubscribe = () => {
      for (const stop of stops) stop();
    };
    this.tick();
  }

  /** Runs that are under way go on. What waits for them has been missed. */
  stop(): void {
    if (!this.#unsubscribe) return;
    this.#unsubscribe();
    this.#unsubscribe = undefined;
    clearTimeout(this.#timer);
    this.#noteWaiting();
    this.#waitingTasks.clear();
  }

  /** Looks for due tasks and starts them, as far as there is room. */
  tick(): void {
    if (!this.#unsubscribe) return;
    this.#followClock();
    const { tasks, getDueTasks } = useScheduleStore.getState();
    for (const { id } of getDueTasks(Date.now())) if (!this.isTaskRunning(id)) this.#waitingTasks.add(id);
    for (const id of this.#waitingTasks) {
      if (this.#countTurns() >= MOST_AT_ONCE) break;
      this.#waitingTasks.delete(id);
      const task = tasks[id];
      if (task?.status === "active") void this.#execute(task);
    }
    this.#noteWaiting();
    this.#scheduleNextTick();
  }

  /** Runs a task whatever its status and schedule; resolves when the run has ended. */
  async runNow(taskId: string): Promise<void> {
    const task = useScheduleStore.getState().tasks[taskId];
    if (!task) log.warn(`Task not found: ${taskId}`);
    else if (this.isTaskRunning(taskId)) log.warn(`Task already running: ${taskId}`);
    else await this.#execute(task);
  }

  /** Runs the tasks as soon as fewer than `MOST_AT_ONCE` are running. */
  runSoon(taskIds: readonly string[]): void {
    for (const id of taskIds) if (!this.isTaskRunning(id)) this.#waitingTasks.add(id);
    this.tick();
  }

  isTaskRunning(taskId: string): boolean {
    return this.#runningTasks.has(taskId);
  }

  async #execute(task: ScheduledTask): Promise<void> {
    this.#waitingTasks.delete(task.id);
    this.#runningTasks.set(task.id, Date.now());
    const ended = this.#run(task, (ids) => this.runSoon(ids));
    // A window that is about to go stops its runs, and their outcome must still reach the host.
    const release = onFlush(() => ended);
    await ended;
    release();
    this.#runningTasks.delete(task.id);
    this.tick();
  }

  /** In another place a time of day is another moment. What its clock has passed while the computer slept is due too. */
  #followClock(): void {
    const look = { time: Date.now(), zone: new Date().getTimezoneOffset() };
    if (look.zone !== this.#lastLook.zone) useScheduleStore.getState().planByClock(this.#lastLook.time);
    this.#lastLook = look;
  }

  /** The runs that still keep others back. */
  #countTurns(): number {
    return [...this.#runningTasks.values()].filter((begun) => Date.now() - begun < LONGEST_TURN_MS).length;
  }

  /** At every look, since no crash announces itself. */
  #noteWaiting(): void {
    if (this.#waitingTasks.size > 0)
      pageStorage.setItem(WAITING_KEY, JSON.stringify([...this.#waitingTasks]));
    else pageStorage.removeItem(WAITING_KEY);
  }

  #scheduleNextTick(): void {
    if (!this.#unsubscribe) return;
    clearTimeout(this.#timer);
    const times = Object.values(useScheduleStore.getState().tasks).flatMap(({ id, status, nextRunAt }) =>
      status === "active" && nextRunAt !== undefined && !this.isTaskRunning(id) && !this.#waitingTasks.has(id)
        ? nextRunAt
        : [],
    );
    const delay = Math.min(...times) - Date.now();
    this.#timer = setTimeout(() => this.tick(), Math.min(Math.max(delay, MIN_TIMER_MS), MAX_TIMER_MS));
  }
}

/** The tasks that were still waiting when the program last ended. To be asked for before the engine starts. */
export function readLeftWaiting(): string[] {
  const stored = JSON.parse(pageStorage.getItem(WAITING_KEY) ?? "[]");
  return Array.isArray(stored) ? stored : [];
}

export const schedulerEngine = new SchedulerEngine(runScheduledTask);
