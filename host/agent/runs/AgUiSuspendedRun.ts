import type { RunAgentInput } from "@ag-ui/core";
import type { ToolApprovalInterrupt } from "../../../shared/runEvents.ts";
import type { BackendChatEvent, ConfirmRequest } from "../contract/BackendChatEvent.ts";
import type { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";

interface PendingConfirmation {
  interrupt: ToolApprovalInterrupt;
  resolve: ConfirmRequest["resolve"];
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
  /** Until somebody comes for the rest of the run, even when the run has gone on without an answer. */
  #pending: PendingConfirmation | undefined;
  /** Events from the time without a response that could carry them. */
  #unsent: BackendChatEvent[] = [];
  #isEnding = false;
  #hasEnded = false;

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

  /** Over, while the client has yet to come for what was said since its question. */
  get isUnread(): boolean {
    return this.#hasEnded && this.#pending !== undefined;
  }

  /** Whether the time for an answer is over, and no client has come for the rest of the run. */
  get isForsaken(): boolean {
    return this.#pending !== undefined && Date.parse(this.#pending.interrupt.expiresAt) <= Date.now();
  }

  emit(event: BackendChatEvent): void {
    if (event.type === "confirm_request") this.#interrupt(event);
    else if (this.#sink) this.#sink.emit(event);
    else if (this.#pending) this.#unsent.push(event);
    this.#isEnding ||= event.type === "termination" || event.type === "error";
  }

  getPendingInterrupt(): ToolApprovalInterrupt | undefined {
    return this.#pending?.interrupt;
  }

  /**
   * Goes on with the user's decision, on the response that its request opened. One that comes too late decides
   * nothing any more, but still gets all that was said since the question.
   */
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
    this.#pending = undefined;
    this.#sink = sink;
    sink.begin();
    for (const event of this.#unsent.splice(0)) sink.emit(event);
    const isStopped = entry.status === "cancelled";
    if (isStopped) this.abort();
    // Who stops the run has not said no to the call.
    resolve(isStopped ? undefined : Object(entry.payload).approved === true);
  }

  /** Stops the run. A question that is still open stays without an answer, which is no "no". */
  abort(): void {
    if (this.signal.aborted) return;
    this.#abort.abort(new Error("The run was stopped"));
    const pending = this.#pending;
    this.#pending = undefined;
    pending?.resolve();
  }

  /** For when the run has ended and everything is cleared up. */
  close(): void {
    this.#hasEnded = true;
    this.#abort.abort(new Error("The run has ended"));
    this.#sink?.close();
    this.#sink = undefined;
    this.#completion.resolve();
  }

  waitForCompletion(): Promise<void> {
    return this.#completion.promise;
  }

  #interrupt({
    confirmId,
    toolCallId,
    toolName,
    description,
    input,
    subject,
    expiresAt,
    resolve,
  }: ConfirmRequest): void {
    if (!this.#sink) {
      // An earlier question has gone unanswered: nobody is there for this one either.
      resolve();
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
      expiresAt,
      metadata: { toolName, input, ...(subject && { subject }) },
    };
    this.#pending = { interrupt, resolve };
    // Starts the open calls anew in the next response: the client takes no result of a call that it has not started.
    this.#unsent = this.#sink.interrupt(interrupt);
    this.#sink.close();
    this.#sink = undefined;
  }
}
