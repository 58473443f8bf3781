import type { Interrupt, ResumeEntry, RunFinishedEvent } from "@ag-ui/core";
import type { ChatRunInput } from "../../../shared/api/chat.ts";
import { generateId } from "../../../shared/generateId.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import type { PendingToolConfirmation } from "./pendingConfirmations.ts";

/** Knows which approval a turn waits for, and how to go on once it is decided. */
export class AgUiInterruptResumeController {
  readonly #initialInput: ChatRunInput;
  #pending: { interrupt: Interrupt; interruptedRunId: string } | undefined;

  constructor(initialInput: ChatRunInput) {
    this.#initialInput = initialInput;
  }

  /** What the user has to decide, or null when the run has ended without a question. */
  capture({
    outcome,
    runId,
  }: RunFinishedEvent): Omit<PendingToolConfirmation, "conversationId" | "resolve"> | null {
    const interrupt = outcome?.type === "interrupt" ? outcome.interrupts[0] : undefined;
    if (!interrupt) return null;
    this.#pending = { interrupt, interruptedRunId: runId };
    const { toolName, input, subject } = Object(interrupt.metadata);
    return {
      confirmId: interrupt.id,
      toolName: typeof toolName === "string" ? toolName : "tool",
      description: interrupt.message || getI18n().runtime.interrupt.actionRequestFallback,
      input: recordOf(input),
      subject,
      expiresAt: interrupt.expiresAt,
    };
  }

  /** The next request of the run. It carries the user's decision, or with the status "cancelled" ends the run. */
  createResumeInput(approved: boolean, status: ResumeEntry["status"] = "resolved"): ChatRunInput {
    if (!this.#pending) throw new Error("No AG-UI interrupt is waiting for a decision");
    const { interrupt, interruptedRunId } = this.#pending;
    this.#pending = undefined;
    return {
      ...this.#initialInput,
      runId: generateId(),
      parentRunId: interruptedRunId,
      resume: [{ interruptId: interrupt.id, status, payload: { approved } }],
    };
  }
}
