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
  /** The page's copy of the tasks, by id. The host keeps the tasks themselves. */
  tasks: Record<string, ScheduledTask>;
  /** Whether the host has sent its list of tasks yet. */
  isLoaded: boolean;
  /** The task that the detail panel shows. */
  selectedTaskId: string | undefined;
  showEditor: boolean;
  /** The task that is open in the editor. Undefined while the user writes a new one. */
  editingTaskId: string | undefined;

  replaceTasks(tasks: readonly ScheduledTask[]): void;
  /** Puts a task into the store as the host has returned it. */
  upsertTask(task: ScheduledTask): void;
  deleteTask(id: string): void;

  /** Records a new run and returns its id. If the task no longer exists, it only returns an id. */
  startRun(taskId: string, conversationId: string): string;
  /** `undelivered` says why the result has not reached the chat to which it was sent. */
  completeRun(taskId: string, runId: string, undelivered?: string): void;
  errorRun(taskId: string, runId: string, error: string): void;
  getDueTasks(now: number): ScheduledTask[];
  /**
   * After a change of time zone, computes the next run of each task that has a time of day: the first one after
   * `fromTime`.
   */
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
        // Computed again after each change, also when a run ends: the pause of an "interval" task begins only then.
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
            // Merged, since a run may have begun after the host had made its list.
            tasks.map((task) => [
              task.id,
              { ...mergeTask(state.tasks[task.id], task), nextRunAt: task.nextRunAt },
            ]),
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
