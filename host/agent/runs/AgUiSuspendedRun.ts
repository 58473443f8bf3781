import type { RunAgentInput } from "@ag-ui/core";
import type { ToolApprovalInterrupt } from "../../../shared/runEvents.ts";
import type { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";
import type { BackendChatEvent, ConfirmRequest } from "./BackendChatEvent.ts";

const APPROVAL_MS = 120_000;

interface PendingConfirmation {
  interrupt: ToolApprovalInterrupt;
  resolve(approved: boolean): void;
}

/**
 * One run of a conversation. It outlives its response: when a tool call needs the user's approval, the response
 * ends and the run goes on with the response of the request that brings the decision.
 */
export class AgUiSuspendedRun {
  readonly threadId: string;
  readonly #abort = new AbortController();
  readonly #completion = Promise.withResolvers<void>();
  #sink: AgUiHttpEventSink | undefined;
  #pending: PendingConfirmation | undefined;
  /** What happened while nobody was there to read it. */
  #unsent: BackendChatEvent[] = [];
  #isEnding = false;

  constructor(threadId: string, sink: AgUiHttpEventSink) {
    this.threadId = threadId;
    this.#sink = sink;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  /** The client has heard the run's end, or has ended it: only clearing up is left. */
  get isEnding(): boolean {
    return this.#isEnding || this.signal.aborted;
  }

  get isAttended(): boolean {
    return this.#sink !== undefined;
  }

  emit(event: BackendChatEvent): void {
    if (event.type === "confirm_request") this.#interrupt(event);
    else if (this.#sink) this.#sink.emit(event);
    else if (this.#pending && !hasExpired(this.#pending.interrupt)) this.#unsent.push(event);
    this.#isEnding ||= event.type === "termination" || event.type === "error";
  }

  getPendingInterrupt(): ToolApprovalInterrupt | undefined {
    return this.#pending?.interrupt;
  }

  /** Goes on with the user's decision, on the response that its request opened. */
  resume({ threadId, resume = [] }: RunAgentInput, sink: AgUiHttpEventSink): void {
    if (!this.#pending) throw new Error("This thread has no pending interrupt");
    const { interrupt, resolve } = this.#pending;
    if (threadId !== this.threadId) {
      throw new Error("Resume must use the same threadId as the interrupted run");
    }
    const [entry] = resume;
    if (resume.length !== 1 || entry?.interruptId !== interrupt.id) {
      throw new Error("Resume must address the open interrupt");
    }
    if (hasExpired(interrupt)) throw new Error(`Interrupt ${interrupt.id} has expired`);
    this.#pending = undefined;
    this.#sink = sink;
    sink.begin();
    for (const event of this.#unsent.splice(0)) sink.emit(event);
    // The user has not only refused the call but stopped the run.
    if (entry.status === "cancelled") this.abort();
    resolve(entry.status === "resolved" && Object(entry.payload).approved === true);
  }

  /** Stops the run. A call that waits for approval is refused. */
  abort(): void {
    if (this.signal.aborted) return;
    this.#abort.abort(new Error("The run was stopped"));
    const pending = this.#pending;
    this.#pending = undefined;
    pending?.resolve(false);
  }

  /** For when the run has ended and everything is cleared up. */
  close(): void {
    this.abort();
    this.#sink?.close();
    this.#sink = undefined;
    this.#completion.resolve();
  }

  waitForCompletion(): Promise<void> {
    return this.#completion.promise;
  }

  #interrupt({ confirmId, toolCallId, toolName, description, input, resolve }: ConfirmRequest): void {
    if (!this.#sink) {
      // An earlier question has gone unanswered: nobody is there for this one either.
      resolve(false);
      return;
    }
    const interrupt: ToolApprovalInterrupt = {
      id: confirmId,
      reason: "tool_call",
      message: description,
      toolCallId,
      responseSchema: {
        type: "object",
        properties: { approved: { type: "boolean" } },
        required: ["approved"],
        additionalProperties: false,
      },
      expiresAt: new Date(Date.now() + APPROVAL_MS).toISOString(),
      metadata: { toolName, input },
    };
    this.#pending = { interrupt, resolve };
    // The next response must start again what it is going to end.
    this.#unsent = this.#sink.interrupt(interrupt);
    this.#sink.close();
    this.#sink = undefined;
  }
}

function hasExpired({ expiresAt }: ToolApprovalInterrupt): boolean {
  return Date.parse(expiresAt) <= Date.now();
}
