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
  /** The file of the session that launches the subagents. Their own files lie in a folder beside it. */
  sessionFile: string;
  createSession: CreateChildSession;
}

/** All subagents that one tool call has launched, here called its children. */
export class DelegatedRun {
  readonly id: string;
  /** The folder with the status file of this run. */
  readonly folder: string;
  readonly sessionFile: string;
  readonly children: readonly ChildRun[];
  readonly changed = new Signal<void>();
  /** Resolves when all subagents and the commands that they have started are at an end, and the status file says so. */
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
    // An error is ignored here: the first write of the status will fail, too, and is logged.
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

  /** Resolves when the status file is up to date. */
  async saved(): Promise<void> {
    await this.#saved;
  }

  stop(): Promise<void> {
    this.#stop.abort();
    return this.ended;
  }

  async #work(): Promise<void> {
    // All workers share this one iterator, so each subagent is run only once.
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

  /** A write that still waits for its turn will read the status only then, and so contains this change. */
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
