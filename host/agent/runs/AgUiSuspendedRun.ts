import type { RunAgentInput } from "@ag-ui/core";
import type { ToolApprovalInterrupt } from "../../../shared/runEvents.ts";
import type { BackendChatEvent, ConfirmRequest } from "../contract/BackendChatEvent.ts";
import type { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";

interface PendingConfirmation {
  interrupt: ToolApprovalInterrupt;
  resolve: ConfirmRequest["resolve"];
}

/**
 * One run of a conversation. It can have several responses: if a tool call needs the user's approval, the response
 * ends, and the run continues on the response to the request that brings the decision.
 */
export class AgUiSuspendedRun {
  readonly threadId: string;
  readonly #abort = new AbortController();
  readonly #completion = Promise.withResolvers<void>();
  #sink: AgUiHttpEventSink | undefined;
  /**
   * The last question to the user. It stays here until a client fetches the rest of the run, even if the run has
   * continued without an answer.
   */
  #pending: PendingConfirmation | undefined;
  /** Events that could not be sent yet, because the run had no response at the time. */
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

  /** Whether the client has been told of the run's end, or has stopped it. Then the run is only cleaning up. */
  get isEnding(): boolean {
    return this.#isEnding || this.signal.aborted;
  }

  get isAttended(): boolean {
    return this.#sink !== undefined;
  }

  /** Whether the run has ended, but the client has not fetched the events since the last question. */
  get isUnread(): boolean {
    return this.#hasEnded && this.#pending !== undefined;
  }

  /**
   * Whether the time for the user's answer to the run's question is over, and no client has fetched the rest of the
   * run.
   */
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
   * Continues the run with the user's decision, on the response to the request that brought it. If the decision comes
   * too late, it has no effect, but the client still gets all events since the question.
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
    // If the user stops the run, he has not refused the tool call: the question ends without an answer.
    resolve(isStopped ? undefined : Object(entry.payload).approved === true);
  }

  /** Stops the run. An open question ends without an answer, which does not count as a refusal. */
  abort(): void {
    if (this.signal.aborted) return;
    this.#abort.abort(new Error("The run was stopped"));
    const pending = this.#pending;
    this.#pending = undefined;
    pending?.resolve();
  }

  /** To be called when the run has ended and everything is cleaned up. */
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
      // There is no response any more, because an earlier question was not answered. So nobody would see this question.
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
    // The next response must begin with the start of each running tool call: a client only accepts the result of a call
    // that was started in the same response.
    this.#unsent = this.#sink.interrupt(interrupt);
    this.#sink.close();
    this.#sink = undefined;
  }
}
