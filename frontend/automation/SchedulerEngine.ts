import { TAB_ENTERED } from "../../shared/pages.ts";
import { Signal } from "../../shared/Signal.ts";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { pageStorage } from "../conversations/storage/pageStorage.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { runScheduledTask } from "./runScheduledTask.ts";
import { useScheduleStore } from "./scheduleStore.ts";

/** The timer waits at least this long, so a task may start late by as much. */
const MIN_TIMER_MS = 250;
/**
 * The timer waits this long at most, even if no task is due sooner: it stands still while the computer sleeps, and
 * would fire too late after that.
 */
const MAX_TIMER_MS = 30_000;

/**
 * Nine o'clock is the default, so many tasks are due at the same moment, and model vendors refuse too many requests at
 * once.
 */
const MOST_AT_ONCE = 3;
/** A run may go on for hours. After this time it no longer counts towards `MOST_AT_ONCE`, so other tasks can begin. */
const LONGEST_TURN_MS = 10 * 60_000;

const WAITING_KEY = "tavo-waiting-tasks";

const log = createLogger("Scheduler");

/** Starts each scheduled task when it is due, and never the same one twice at once. A single timer serves all tasks. */
export class SchedulerEngine {
  readonly #run: typeof runScheduledTask;
  /** The time at which each running task began, by the task's id. */
  readonly #runningTasks = new Map<string, number>();
  /** Emitted when `isTaskRunning` has changed for a task. */
  readonly #runningChanged = new Signal();
  /**
   * Tasks that are due but wait because too many others are running. They are remembered here, because a new list from
   * the host may already have their next time.
   */
  readonly #waitingTasks = new Set<string>();
  /** When `tick` last looked for due tasks, and the computer's time zone then. */
  #lastLook = { time: Date.now(), zone: new Date().getTimezoneOffset() };
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsubscribe: (() => void) | undefined;

  /** `run` never fails. It must record the run in the store before its first `await`: until then the task is due. */
  constructor(run: typeof runScheduledTask) {
    this.#run = run;
  }

  start(): void {
    if (this.#unsubscribe) return;
    const stops = [
      useScheduleStore.subscribe(() => this.#scheduleNextTick()),
      // When the page closes, its runs end. Without this, waiting tasks would begin in their place.
      onFlush(() => this.stop()),
      // The program was opened in another browser tab, which runs the tasks from now on.
      realtimeClient.on(TAB_ENTERED, () => this.stop()),
    ];
    this.#unsubscribe = () => {
      for (const stop of stops) stop();
    };
    this.tick();
  }

  /**
   * Starts no more tasks. Those that are running go on; those that still wait count as missed, and the user is told at
   * the next start.
   */
  stop(): void {
    if (!this.#unsubscribe) return;
    this.#unsubscribe();
    this.#unsubscribe = undefined;
    clearTimeout(this.#timer);
    this.#noteWaiting();
    this.#waitingTasks.clear();
  }

  /** Finds the tasks that are due and starts them, up to `MOST_AT_ONCE` at a time. */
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

  /** Runs a task at once, even if it is paused or not due. Resolves when the run has ended. */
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

  /** A run goes on until its result is sent, so the task may still be running when its record says "completed". */
  isTaskRunning(taskId: string): boolean {
    return this.#runningTasks.has(taskId);
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#runningChanged.on(listener);

  async #execute(task: ScheduledTask): Promise<void> {
    this.#waitingTasks.delete(task.id);
    this.#runningTasks.set(task.id, Date.now());
    this.#runningChanged.emit();
    const ended = this.#run(task, (ids) => this.runSoon(ids));
    // When the window closes, its runs stop. The page waits a moment, so that the host still learns how they ended.
    const release = onFlush(() => ended);
    await ended;
    release();
    this.#runningTasks.delete(task.id);
    this.#runningChanged.emit();
    this.tick();
  }

  /**
   * After a change of time zone, "at nine" is another moment, so the next runs are planned anew. The planning starts
   * from the previous `tick`: a time that has passed since then, while the computer slept, is due at once.
   */
  #followClock(): void {
    const look = { time: Date.now(), zone: new Date().getTimezoneOffset() };
    if (look.zone !== this.#lastLook.zone) useScheduleStore.getState().planByClock(this.#lastLook.time);
    this.#lastLook = look;
  }

  /** The number of runs that count towards `MOST_AT_ONCE`. */
  #countTurns(): number {
    return [...this.#runningTasks.values()].filter((begun) => Date.now() - begun < LONGEST_TURN_MS).length;
  }

  /**
   * Saves which tasks wait, so that the next start can tell the user about them. Called at each `tick`, since the
   * program may crash at any time.
   */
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

/**
 * The tasks that were still waiting when the program last ended. Call it before the engine starts, which overwrites the
 * list.
 */
export function readLeftWaiting(): string[] {
  const stored = JSON.parse(pageStorage.getItem(WAITING_KEY) ?? "[]");
  return Array.isArray(stored) ? stored : [];
}

export const schedulerEngine = new SchedulerEngine(runScheduledTask);
