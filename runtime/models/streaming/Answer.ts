import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import {
  type AssistantMessage,
  EMPTY_USAGE,
  type Model,
  type StopReason,
  type StreamEvent,
  type ThinkingPart,
  type ToolCallPart,
  type Usage,
} from "../types.ts";

type Counts = Pick<Usage, "input" | "output" | "cacheRead" | "cacheWrite">;

/** Collects one answer while its pieces are passed on. */
export class Answer {
  readonly #model: Model;
  readonly #content: AssistantMessage["content"] = [];
  #usage: Usage = EMPTY_USAGE;
  #thinkingIsClosed = false;
  responseId: string | undefined;
  /** Set once the vendor has said how the answer ended. */
  stopReason: Exclude<StopReason, "error" | "aborted"> | undefined;

  constructor(model: Model) {
    this.#model = model;
  }

  get isEmpty(): boolean {
    return this.#content.length === 0;
  }

  text(delta: string): StreamEvent {
    const last = this.#content.at(-1);
    if (last?.type === "text") last.text += delta;
    else this.#content.push({ type: "text", text: delta });
    return { type: "text_delta", delta };
  }

  thinking(delta: string): StreamEvent {
    this.#openThinking().thinking += delta;
    return { type: "thinking_delta", delta };
  }

  /** A thinking part may consist of its signature alone. */
  signThinking(signature: string): void {
    this.#openThinking().thinkingSignature = signature;
  }

  /** Signs a part that is complete: what follows has a signature of its own. */
  closeThinking(signature: string): void {
    this.signThinking(signature);
    this.#thinkingIsClosed = true;
  }

  #openThinking(): ThinkingPart {
    const last = this.#content.at(-1);
    if (last?.type === "thinking" && !this.#thinkingIsClosed) return last;
    this.#thinkingIsClosed = false;
    const part: ThinkingPart = { type: "thinking", thinking: "" };
    this.#content.push(part);
    return part;
  }

  /** A finished call, its arguments as the JSON text that the model wrote. */
  toolCall(id: string, name: string, text: string, signature?: string): StreamEvent {
    const toolCall: ToolCallPart = { type: "toolCall", id, name, ...readArguments(text) };
    if (signature) toolCall.signature = signature;
    this.#content.push(toolCall);
    return { type: "tool_call", toolCall };
  }

  count({ input, output, cacheRead, cacheWrite }: Counts): void {
    const prices = this.#model.cost;
    const cost = {
      input: (input * prices.input) / 1e6,
      output: (output * prices.output) / 1e6,
      cacheRead: (cacheRead * prices.cacheRead) / 1e6,
      cacheWrite: (cacheWrite * prices.cacheWrite) / 1e6,
    };
    this.#usage = {
      input,
      output,
      cacheRead,
      cacheWrite,
      totalTokens: input + output + cacheRead + cacheWrite,
      cost: { ...cost, total: cost.input + cost.output + cost.cacheRead + cost.cacheWrite },
    };
  }

  message(end: Pick<AssistantMessage, "stopReason" | "errorMessage" | "failure">): AssistantMessage {
    const { api, provider, id } = this.#model;
    return {
      role: "assistant",
      content: this.#content,
      api,
      provider,
      model: id,
      usage: this.#usage,
      ...(this.responseId && { responseId: this.responseId }),
      timestamp: Date.now(),
      ...end,
    };
  }

  finished(): AssistantMessage {
    const callsTools = this.#content.some((part) => part.type === "toolCall");
    // Some servers say "stop" even when tools are to run.
    const stopReason = this.stopReason === "length" ? "length" : callsTools ? "toolUse" : "stop";
    return this.message({ stopReason });
  }
}

function readArguments(text: string): Pick<ToolCallPart, "arguments" | "invalidArguments"> {
  if (!text.trim()) return { arguments: {} };
  const value = jsonIn(text) ?? jsonIn(withEscapedLineEnds(text));
  // Some models put the object into a text.
  const input = typeof value === "string" ? jsonIn(value) : value;
  return isRecord(input) ? { arguments: input } : { arguments: {}, invalidArguments: text };
}

/** Small models write the lines of a file as they are. Told of the mistake, they would make it again. */
function withEscapedLineEnds(text: string): string {
  // The last text may lack its end: looking for that again from every quotation mark would take long.
  return text.replace(/"(?:[^"\\]|\\.)*(?:"|\\?$)/gs, (literal) =>
    literal.replace(/\p{Cc}/gu, (control) => JSON.stringify(control).slice(1, -1)),
  );
}
