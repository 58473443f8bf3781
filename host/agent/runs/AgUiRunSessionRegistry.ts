import type { RunAgentInput } from "@ag-ui/core";
import type { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";
import { AgUiSuspendedRun } from "./AgUiSuspendedRun.ts";

/** The runs that are under way: one for a conversation at most. */
export class AgUiRunSessionRegistry {
  readonly #runs = new Map<string, AgUiSuspendedRun>();

  has(threadId: string): boolean {
    return this.#runs.has(threadId);
  }

  /** Waits for an earlier run that is only clearing up. */
  async create({ threadId }: RunAgentInput, sink: AgUiHttpEventSink): Promise<AgUiSuspendedRun> {
    for (let earlier = this.#runs.get(threadId); earlier; earlier = this.#runs.get(threadId)) {
      if (!earlier.isEnding) {
        const isWaiting = earlier.getPendingInterrupt() !== undefined;
        throw new Error(
          `The thread ${isWaiting ? "has an unresolved interrupt" : "already has an active run"}`,
        );
      }
      await earlier.waitForCompletion();
    }
    const run = new AgUiSuspendedRun(threadId, sink);
    this.#runs.set(threadId, run);
    return run;
  }

  resume(input: RunAgentInput, sink: AgUiHttpEventSink): AgUiSuspendedRun {
    const interruptId = input.resume?.[0]?.interruptId;
    if (interruptId === undefined) throw new Error("RunAgentInput.resume is required");
    const run = [...this.#runs.values()].find((known) => known.getPendingInterrupt()?.id === interruptId);
    if (!run) throw new Error(`Unknown interrupt: ${interruptId}`);
    run.resume(input, sink);
    return run;
  }

  remove(run: AgUiSuspendedRun): void {
    if (this.#runs.get(run.threadId) === run) this.#runs.delete(run.threadId);
    run.close();
  }

  /** For when the page is gone. Other runs end with their response; one that has asked a question has none. */
  stopUnattended(): void {
    for (const run of this.#runs.values()) if (!run.isAttended) run.abort();
  }

  /** Stops every run, and waits until all have cleared up. */
  async stopAll(): Promise<void> {
    const runs = [...this.#runs.values()];
    for (const run of runs) run.abort();
    await Promise.all(runs.map((run) => run.waitForCompletion()));
  }
}
