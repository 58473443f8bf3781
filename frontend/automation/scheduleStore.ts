import { create } from "zustand";
import { immer } from "zustand/middleware/immer";
import { generateId } from "../../shared/generateId.ts";
import {
  computeScheduledTaskNextRun,
  isOver,
  type ScheduledTask,
  type ScheduledTaskRun,
} from "../../shared/schedule.ts";
import { mergeTask, newestRuns } from "./mergeTask.ts";

interface ScheduleStore {
  /** The host keeps them; here is what the page knows of them. */
  tasks: Record<string, ScheduledTask>;
  /** Whether the host has answered with its tasks yet. */
  isLoaded: boolean;
  /** The task in the detail panel. */
  selectedTaskId: string | undefined;
  showEditor: boolean;
  /** Absent while a new task is written. */
  editingTaskId: string | undefined;

  replaceTasks(tasks: readonly ScheduledTask[]): void;
  /** Takes the host's answer about one task. */
  upsertTask(task: ScheduledTask): void;
  deleteTask(id: string): void;

  /** Gives the run's id, also for a task that is gone: then nothing else happens. */
  startRun(taskId: string, conversationId: string): string;
  /** `undelivered` says why the result has not reached the chat that it was for. */
  completeRun(taskId: string, runId: string, undelivered?: string): void;
  errorRun(taskId: string, runId: string, error: string): void;
  getDueTasks(now: number): ScheduledTask[];
  /** Works out anew when tasks with a time of day run next, after `fromTime`. */
  planByClock(fromTime: number): void;

  setSelectedTaskId(id: string | undefined): void;
  openEditor(taskId?: string): void;
  closeEditor(): void;
}

export const useScheduleStore = create<ScheduleStore>()(
  immer((set, get) => {
    const change = (taskId: string, recipe: (task: ScheduledTask, now: number) => void) =>
      set(({ tasks }) => {
        const task = tasks[taskId];
        if (!task) return;
        const now = Date.now();
        recipe(task, now);
        task.updatedAt = now;
        // An interval counts from the end of a run.
        if (!isOver(task)) task.nextRunAt = computeScheduledTaskNextRun(task.schedule, task.status, now);
      });
    const endRun = (taskId: string, runId: string, outcome: Partial<ScheduledTaskRun>) =>
      change(taskId, (task, now) => {
        const run = task.runs.find(({ id }) => id === runId);
        if (run) Object.assign(run, outcome, { completedAt: now });
      });

    return {
      tasks: {},
      isLoaded: false,
      selectedTaskId: undefined,
      showEditor: false,
      editingTaskId: undefined,

      replaceTasks: (tasks) =>
        set((state) => {
          state.tasks = Object.fromEntries(
            tasks.map((task) => [task.id, { ...task, runs: newestRuns(task.runs) }]),
          );
          state.isLoaded = true;
          if (!state.tasks[state.selectedTaskId ?? ""]) state.selectedTaskId = undefined;
        }),

      upsertTask: (task) =>
        set(({ tasks }) => {
          tasks[task.id] = mergeTask(tasks[task.id], task);
        }),

      deleteTask: (id) =>
        set((state) => {
          delete state.tasks[id];
          if (state.selectedTaskId === id) state.selectedTaskId = undefined;
        }),

      startRun(taskId, conversationId) {
        const id = generateId();
        change(taskId, (task, startedAt) => {
          const run = { id, scheduledTaskId: taskId, conversationId, startedAt, status: "running" } as const;
          task.runs = newestRuns([run, ...task.runs]);
          task.totalRuns++;
          task.lastRunAt = startedAt;
        });
        return id;
      },
      completeRun: (taskId, runId, undelivered) =>
        endRun(taskId, runId, { status: "completed", error: undelivered }),
      errorRun: (taskId, runId, error) => endRun(taskId, runId, { status: "error", error }),

      getDueTasks: (now) =>
        Object.values(get().tasks).filter(
          ({ status, nextRunAt }) => status === "active" && nextRunAt !== undefined && nextRunAt <= now,
        ),

      planByClock: (fromTime) =>
        set(({ tasks }) => {
          for (const task of Object.values(tasks)) {
            if (task.schedule.frequency === "interval" || isOver(task)) continue;
            task.nextRunAt = computeScheduledTaskNextRun(task.schedule, task.status, fromTime);
          }
        }),

      setSelectedTaskId: (selectedTaskId) => set({ selectedTaskId }),
      openEditor: (editingTaskId) => set({ showEditor: true, editingTaskId }),
      closeEditor: () => set({ showEditor: false, editingTaskId: undefined }),
    };
  }),
);
