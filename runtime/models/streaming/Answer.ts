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

/** Collects one answer of a model. Each method adds a piece, and most give the event that passes the piece on. */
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

  /** Signs the current thinking part. If there is none, a part is added that has nothing but this signature. */
  signThinking(signature: string): void {
    this.#openThinking().thinkingSignature = signature;
  }

  /** Signs the current thinking part and closes it. Any further thinking gets a new part with its own signature. */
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

  /** Adds a complete tool call. `text` holds its arguments as JSON, as the model has written them. */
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
  // Some models write the arguments as a JSON text that contains the object.
  const input = typeof value === "string" ? jsonIn(value) : value;
  return isRecord(input) ? { arguments: input } : { arguments: {}, invalidArguments: text };
}

/**
 * Small models write line breaks in a JSON text without escaping them, for example in the content of a file. An error
 * message would not help: they would do it again.
 */
function withEscapedLineEnds(text: string): string {
  // The last text may lack its closing quotation mark, and the pattern accepts that. Otherwise it would search for that
  // mark again from every earlier one, which takes long.
  return text.replace(/"(?:[^"\\]|\\.)*(?:"|\\?$)/gs, (literal) =>
    literal.replace(/\p{Cc}/gu, (control) => JSON.stringify(control).slice(1, -1)),
  );
}
