import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Signal } from "../../../shared/Signal.ts";
import { addUsage } from "../../sessions/addUsage.ts";
import { ChildRun, type ChildTask, type CreateChildSession } from "./ChildRun.ts";
import { type ChildState, type RunStatus, writeRunStatus } from "./runStatus.ts";

const CHILDREN_AT_ONCE = 4;

export interface Launch {
  tasks: readonly ChildTask[];
  cwd: string;
  /** Of the session that launches; the children's files lie below its folder. */
  sessionFile: string;
  createSession: CreateChildSession;
}

/** The children of one call. */
export class DelegatedRun {
  readonly id: string;
  /** Holds its status. */
  readonly folder: string;
  readonly sessionFile: string;
  readonly children: readonly ChildRun[];
  readonly changed = new Signal<void>();
  /** Resolves when all children have ended, with their commands, and the status on disk says so. */
  readonly ended: Promise<void>;
  readonly #startedAt = Date.now();
  readonly #stop = new AbortController();
  #saved: Promise<unknown>;
  #awaitsSave = false;

  constructor(id: string, folder: string, { tasks, cwd, sessionFile, createSession }: Launch) {
    this.id = id;
    this.folder = folder;
    this.sessionFile = sessionFile;
    this.children = tasks.map(
      (task, index) =>
        new ChildRun({
          ...task,
          cwd,
          createSession,
          folder: join(dirname(sessionFile), "subagents", id, String(index)),
          onProgress: () => this.changed.emit(),
        }),
    );
    // Should it fail, the first write tells of it.
    this.#saved = mkdir(folder, { recursive: true, mode: 0o700 }).catch(() => {});
    this.#save();
    this.ended = this.#work();
  }

  get status(): RunStatus {
    const steps = this.children.map(({ step }) => step);
    const gravestFirst: ChildState[] = ["running", "stopped", "failed"];
    return {
      runId: this.id,
      sessionId: this.sessionFile,
      state: gravestFirst.find((state) => steps.some(({ status }) => status === state)) ?? "completed",
      startedAt: this.#startedAt,
      pid: process.pid,
      steps,
      uncountedUsage: this.children.map(({ usage }) => usage).reduce(addUsage),
    };
  }

  /** Resolves when the status on disk is the present one. */
  async saved(): Promise<void> {
    await this.#saved;
  }

  stop(): Promise<void> {
    this.#stop.abort();
    return this.ended;
  }

  async #work(): Promise<void> {
    // All workers take their next child from this one list.
    const waiting = this.children.values();
    const workOff = async () => {
      for (const child of waiting) {
        await child.run(this.#stop.signal);
        this.#save();
        this.changed.emit();
      }
    };
    await Promise.all(Array.from({ length: CHILDREN_AT_ONCE }, workOff));
    await this.#saved;
  }

  /** A write that still waits for its turn takes this change along. */
  #save(): void {
    if (this.#awaitsSave) return;
    this.#awaitsSave = true;
    this.#saved = this.#saved
      .then(() => {
        this.#awaitsSave = false;
        return writeRunStatus(this.folder, this.status);
      })
      .catch((error) => console.warn("[subagents] Could not write the status of a run:", error));
  }
}
