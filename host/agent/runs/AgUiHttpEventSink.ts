import type { ServerResponse } from "node:http";
import type { Event, RunAgentInput } from "@ag-ui/core";
import { AGUI_MEDIA_TYPE, EventEncoder } from "@ag-ui/encoder";
import type { ToolApprovalInterrupt } from "../../../shared/runEvents.ts";
import type { BackendChatEvent } from "../contract/BackendChatEvent.ts";
import { TavoAgUiEventAdapter } from "./TavoAgUiEventAdapter.ts";

const HEARTBEAT_MS = 30_000;

/**
 * Writes the events of a run to one HTTP response. After the response has ended or its reader has disconnected, events
 * are dropped.
 */
export class AgUiHttpEventSink {
  readonly #response: ServerResponse;
  readonly #encoder: EventEncoder;
  readonly #adapter: TavoAgUiEventAdapter;
  readonly #isBinary: boolean;
  readonly #heartbeat: NodeJS.Timeout | undefined;

  /** Sends the response's headers at once. */
  constructor(
    input: RunAgentInput,
    outputMessageId: string,
    response: ServerResponse,
    accept: string | undefined,
  ) {
    this.#response = response;
    // Use the binary form only if the client names it. The encoder would also choose it for clients that accept
    // anything, but few of them understand it.
    this.#isBinary = accept?.includes(AGUI_MEDIA_TYPE) ?? false;
    this.#encoder = new EventEncoder(this.#isBinary ? { accept: AGUI_MEDIA_TYPE } : {});
    this.#adapter = new TavoAgUiEventAdapter(input, outputMessageId);
    response.on("error", () => {});
    response.writeHead(200, {
      "Content-Type": this.#encoder.getContentType(),
      "Cache-Control": "no-cache, no-transform",
      Connection: "keep-alive",
      "X-Accel-Buffering": "no",
    });
    response.flushHeaders();
    if (this.#isBinary) return;
    this.#heartbeat = setInterval(() => this.#send(": heartbeat\n\n"), HEARTBEAT_MS);
    response.once("close", () => clearInterval(this.#heartbeat));
  }

  begin(): void {
    this.#write(this.#adapter.beginRun());
  }

  emit(event: BackendChatEvent): void {
    this.#write(this.#adapter.toProtocolEvents(event));
  }

  /**
   * Ends the response with a question to the user. Returns the start events of the tool calls that are still running:
   * the next response has to begin with them.
   */
  interrupt(interrupt: ToolApprovalInterrupt): BackendChatEvent[] {
    const { openToolCalls } = this.#adapter;
    this.#write(this.#adapter.finishWithInterrupt(interrupt));
    return openToolCalls.map((start) => ({ ...start, isResumed: true }));
  }

  close(): void {
    clearInterval(this.#heartbeat);
    if (!this.#response.writableEnded) this.#response.end();
  }

  /** Calls `callback` once if the reader disconnects before the response has ended. */
  onReaderGone(callback: () => void): void {
    const check = () => {
      if (!this.#response.writableEnded) callback();
    };
    if (this.#response.closed) check();
    else this.#response.once("close", check);
  }

  #write(events: Event[]): void {
    if (this.#isBinary) for (const event of events) this.#send(this.#encoder.encodeBinary(event));
    else this.#send(events.map((event) => this.#encoder.encode(event)).join(""));
  }

  #send(data: string | Uint8Array): void {
    const response = this.#response;
    if (data.length === 0 || response.writableEnded || response.destroyed) return;
    if (response.writableCorked === 0) {
      // Collect the events that come from one read of the model's answer, and send them with a single write.
      response.cork();
      setImmediate(() => response.uncork());
    }
    response.write(data);
  }
}
