import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("IMChannel");

/** Calls back when an agent run takes longer than a threshold. */
export class AgentRunSupervisor {
  readonly longRunningThresholdMs: number;

  constructor(longRunningThresholdMs: number) {
    if (!Number.isFinite(longRunningThresholdMs) || longRunningThresholdMs <= 0) {
      throw new Error("longRunningThresholdMs must be a positive finite number");
    }
    this.longRunningThresholdMs = longRunningThresholdMs;
  }

  /** Settles as `run` does. `onLongRunning` is called at most once, and never after the run has ended. */
  async wait<Outcome>(run: Promise<Outcome>, onLongRunning: () => unknown): Promise<Outcome> {
    const notify = async () => onLongRunning();
    const timer = setTimeout(
      () => notify().catch((error) => log.warn("Failed to send long-running notice:", error)),
      this.longRunningThresholdMs,
    );
    try {
      return await run;
    } finally {
      clearTimeout(timer);
    }
  }
}
