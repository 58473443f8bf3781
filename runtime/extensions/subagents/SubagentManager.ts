import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import { DelegatedRun, type Launch } from "./DelegatedRun.ts";
import { type RunStatus, readRunStatus, runFolder, writeRunStatus } from "./runStatus.ts";

/** Holds the delegated runs of this process. A run in the background may outlive the session that has launched it. */
export class SubagentManager {
  readonly #root: string;
  readonly #working = new Map<string, DelegatedRun>();

  /** `root` is the folder for the status files of all runs. */
  constructor(root: string) {
    this.#root = root;
  }

  launch(launch: Launch): DelegatedRun {
    const id = randomUUID();
    const run = new DelegatedRun(id, runFolder(this.#root, id) as string, launch);
    this.#working.set(id, run);
    void run.ended.then(() => this.#working.delete(id));
    return run;
  }

  /** A run that is still at work. Like `stored`, it gives a session only the runs that began in its own folder. */
  working(sessionFile: string, id: string): DelegatedRun | undefined {
    const run = this.#working.get(id);
    return run && dirname(run.sessionFile) === dirname(sessionFile) ? run : undefined;
  }

  async stored(sessionFile: string, id: string): Promise<RunStatus | undefined> {
    const folder = runFolder(this.#root, id);
    const status = folder ? await readRunStatus(folder) : undefined;
    return status?.runId === id && dirname(status.sessionId) === dirname(sessionFile) ? status : undefined;
  }

  /** Notes that the session that launched this run now counts its tokens, so that nobody adds them again. */
  async markCounted(status: RunStatus): Promise<void> {
    const folder = runFolder(this.#root, status.runId);
    if (folder && status.uncountedUsage)
      await writeRunStatus(folder, { ...status, uncountedUsage: undefined });
  }

  /** Stops the runs whose session lies in this folder; without a folder, all runs. */
  async stop(sessionFolder?: string): Promise<void> {
    const runs = [...this.#working.values()].filter(
      ({ sessionFile }) => sessionFolder === undefined || dirname(sessionFile) === sessionFolder,
    );
    await Promise.all(runs.map((run) => run.stop()));
  }
}
