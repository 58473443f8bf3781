import type { RunAgentInput } from "@ag-ui/core";
import type { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";
import { AgUiSuspendedRun } from "./AgUiSuspendedRun.ts";

/** The runs that have not ended yet. Each conversation has one at most. */
export class AgUiRunSessionRegistry {
  readonly #runs = new Map<string, AgUiSuspendedRun>();

  has(threadId: string): boolean {
    return this.#runs.get(threadId)?.isUnread === false;
  }

  /**
   * Creates a run. If the conversation's earlier run is only cleaning up, this waits for it. If that run has asked a
   * question that nobody answered in time, it is stopped.
   */
  async create({ threadId }: RunAgentInput, sink: AgUiHttpEventSink): Promise<AgUiSuspendedRun> {
    for (let earlier = this.#runs.get(threadId); earlier; earlier = this.#runs.get(threadId)) {
      if (earlier.isForsaken) earlier.abort();
      if (!earlier.isEnding) {
        const isWaiting = earlier.getPendingInterrupt() !== undefined;
        throw new Error(
          `The thread ${isWaiting ? "has an unresolved interrupt" : "already has an active run"}`,
        );
      }
      await earlier.waitForCompletion();
      this.#forget(earlier);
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
    const isOver = run.isUnread;
    run.resume(input, sink);
    if (isOver) this.end(run);
    return run;
  }

  /** To be called when a run has ended. If its client still has to fetch the last events, the run stays in the list. */
  end(run: AgUiSuspendedRun): void {
    run.close();
    if (!run.isUnread) this.#forget(run);
  }

  /**
   * To be called when the page is gone. Other runs stop when their response breaks off. A run that waits for the user's
   * answer has no open response, so it is stopped here.
   */
  stopUnattended(): void {
    for (const run of this.#runs.values()) {
      if (run.isUnread) this.#forget(run);
      else if (!run.isAttended) run.abort();
    }
  }

  /** Stops all runs, and waits until they have cleaned up. */
  async stopAll(): Promise<void> {
    const runs = [...this.#runs.values()];
    for (const run of runs) run.abort();
    await Promise.all(runs.map((run) => run.waitForCompletion()));
  }

  #forget(run: AgUiSuspendedRun): void {
    if (this.#runs.get(run.threadId) === run) this.#runs.delete(run.threadId);
  }
}
