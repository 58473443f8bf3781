import { randomUUID } from "node:crypto";
import type { ProjectRegistryItem } from "../../shared/api/projects.ts";
import { isRecord } from "../../shared/isRecord.ts";
import {
  computeScheduledTaskNextRun,
  isFrequent,
  isOver,
  type NewScheduledTask,
  type ScheduledTask,
  type ScheduledTaskPatch,
  type ScheduledTaskRun,
} from "../../shared/schedule.ts";
import { log } from "../log.ts";
import { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";
import type { ScheduledTaskWorkspaceProvisioner } from "./ScheduledTaskWorkspaceProvisioner.ts";

/**
 * A run that began this recently counts as going on, even if its conversation isn't running: the page records the run a
 * moment before the conversation begins, and the end a moment after.
 */
const YOUNG_RUN_MS = 60_000;

const OPTIONAL_MEMBERS = new Set([
  "description",
  "skillName",
  "outputChannelId",
  "outputSessionKey",
  "nextRunAt",
  "lastRunAt",
  // If an update clears a task's project or folder, `workspaces.ensure` provides one at once.
  "projectId",
  "workspacePath",
]);

type Tasks = Record<string, ScheduledTask & { outputChatIds?: unknown; outputUserIds?: unknown }>;

export interface ScheduledTaskServiceOptions {
  file: string;
  workspaces: ScheduledTaskWorkspaceProvisioner;
  isConversationRunning(conversationId: string): boolean;
  now?: () => number;
}

/** The one place that stores scheduled tasks. The page runs them, and sends back what it records of each run. */
export class ScheduledTaskService {
  readonly #options: ScheduledTaskServiceOptions;
  readonly #documents = new JsonDocumentStore();
  readonly #now: () => number;
  readonly #startedAt: number;
  #latest: Tasks = {};

  constructor(options: ScheduledTaskServiceOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#startedAt = this.#now();
  }

  /**
   * All tasks, each with the time of its next run. A missed run is not made up for. Unless the task runs often, it is
   * marked, and the page tells the user.
   */
  list(isPageNew = false): Promise<ScheduledTask[]> {
    return this.#change(async (tasks) => {
      const now = this.#now();
      const projects = await this.#options.workspaces.registered();
      // Side by side: checking one folder after another takes longer than everything else here.
      await Promise.all(Object.values(tasks).map((task) => this.#rebind(task, now, projects)));
      for (const task of Object.values(tasks)) {
        const { nextRunAt = now } = task;
        if (nextRunAt < (isPageNew ? now : this.#startedAt) && !isFrequent(task)) task.isMissed = true;
        if (!isOver(task)) setNextRun(task, nextRunOf(task, now, task.nextRunAt));
        for (const run of task.runs) {
          if (run.status !== "running" || this.#isStillGoing(run, now)) continue;
          Object.assign(run, { status: "error", completedAt: now, error: "App restarted during execution" });
          if (!isFrequent(task)) task.isMissed = true;
        }
      }
      return Object.values(tasks);
    });
  }

  /** The task as this service has last read or changed it, for callers that cannot wait until the file is read. */
  latest(id: string): ScheduledTask | undefined {
    return this.#latest[id];
  }

  get(id: string): Promise<ScheduledTask | undefined> {
    return this.#change(async (tasks) => {
      const task = taskIn(tasks, id);
      if (task) await this.#rebind(task, this.#now());
      return task;
    });
  }

  async create(input: NewScheduledTask): Promise<ScheduledTask> {
    const id = randomUUID();
    const binding = await this.#options.workspaces.ensure({ ...input, id });
    return this.#change((tasks) => {
      const now = this.#now();
      const status = input.status === "paused" ? "paused" : "active";
      const task: ScheduledTask = {
        ...input,
        ...binding,
        id,
        status,
        createdAt: now,
        updatedAt: now,
        runs: input.runs ?? [],
        totalRuns: input.totalRuns ?? 0,
      };
      setNextRun(task, input.nextRunAt ?? computeScheduledTaskNextRun(task.schedule, status, now));
      tasks[id] = task;
      return task;
    });
  }

  update(id: string, patch: ScheduledTaskPatch): Promise<ScheduledTask | undefined> {
    return this.#change(async (tasks) => {
      const stored = taskIn(tasks, id);
      if (!stored) return undefined;
      const now = this.#now();
      const task = { ...patched(stored, patch), id, createdAt: stored.createdAt, updatedAt: now };
      // The task now reports to another channel, which does not have the chat that got the results so far.
      if (task.outputChannelId !== stored.outputChannelId && !patch.outputSessionKey)
        delete task.outputSessionKey;
      const isMoved = task.projectId !== stored.projectId || task.workspacePath !== stored.workspacePath;
      if (isMoved) Object.assign(task, await this.#options.workspaces.ensure(task));
      else await this.#rebind(task, now);
      // The next run is planned here after each run as well, since the page may have an older schedule.
      const isPlannedAnew = patch.schedule || patch.status;
      const planned = isPlannedAnew || patch.runs ? undefined : task.nextRunAt;
      if ("nextRunAt" in patch) setNextRun(task, task.nextRunAt);
      else if (isPlannedAnew || !isOver(task)) setNextRun(task, nextRunOf(task, now, planned));
      tasks[id] = task;
      return task;
    });
  }

  /** Removes the task alone. Its folder, its project and the conversations of its runs stay. */
  remove(id: string): Promise<boolean> {
    return this.#change((tasks) => Object.hasOwn(tasks, id) && delete tasks[id]);
  }

  /**
   * Makes sure that the task has its folder and project. A failure is only logged: if the folder is on a drive that is
   * gone, other tasks still have to run, and the user has to be able to pause this one.
   */
  async #rebind(task: ScheduledTask, now: number, projects?: ProjectRegistryItem[]): Promise<void> {
    try {
      const binding = await this.#options.workspaces.ensure(task, projects);
      if (binding.projectId === task.projectId && binding.workspacePath === task.workspacePath) return;
      Object.assign(task, binding, { updatedAt: now });
    } catch (error) {
      log("schedules", `The workspace of task ${task.id} cannot be provided:`, error);
    }
  }

  #isStillGoing({ startedAt, conversationId }: ScheduledTaskRun, now: number): boolean {
    return (
      startedAt >= this.#startedAt &&
      (now - startedAt < YOUNG_RUN_MS || this.#options.isConversationRunning(conversationId))
    );
  }

  #change<Result>(work: (tasks: Tasks) => Result | Promise<Result>): Promise<Result> {
    return this.#documents.update<Tasks, Result>(this.#options.file, {}, (tasks) => {
      for (const [id, task] of Object.entries(tasks)) {
        // A damaged record is dropped, since it would keep all other tasks from running.
        if (!isRecord(task)) {
          delete tasks[id];
          continue;
        }
        if (!isRecord(task.schedule)) task.schedule = { frequency: "manual" };
        if (!Array.isArray(task.runs)) task.runs = [];
        // Older versions stored recipients in the task, which are not used any more.
        delete task.outputChatIds;
        delete task.outputUserIds;
      }
      this.#latest = tasks;
      return work(tasks);
    });
  }
}

function taskIn(tasks: Tasks, id: string): ScheduledTask | undefined {
  return Object.hasOwn(tasks, id) ? tasks[id] : undefined;
}

function patched(task: ScheduledTask, patch: ScheduledTaskPatch): ScheduledTask {
  const members = new Map<string, unknown>(Object.entries(task));
  for (const [name, value] of Object.entries(patch)) {
    if (OPTIONAL_MEMBERS.has(name) && (value ?? "") === "") members.delete(name);
    else if (value !== null && value !== undefined) members.set(name, value);
  }
  return Object.fromEntries(members) as unknown as ScheduledTask;
}

/**
 * When the task runs next. Only a task with an interval keeps the time that was planned. A time of day is worked out
 * anew, since the computer may be in another time zone by now.
 */
function nextRunOf({ schedule, status }: ScheduledTask, now: number, planned = 0): number | undefined {
  const next = computeScheduledTaskNextRun(schedule, status, now);
  return next !== undefined && schedule.frequency === "interval" && planned > now ? planned : next;
}

/** Stores when the task runs next. A paused task has no next run, even if the page has sent one. */
function setNextRun(task: ScheduledTask, time: number | undefined): void {
  if (time === undefined || task.status === "paused") delete task.nextRunAt;
  else task.nextRunAt = time;
}
