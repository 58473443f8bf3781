import type {
  AssistantMessage,
  Model,
  ModelContext,
  StreamEvent,
  StreamFunction,
  StreamOptions,
  ToolCallPart,
  Usage,
} from "../../runtime/models/types.ts";
import { EMPTY_USAGE, LLMError } from "../../runtime/models/types.ts";

/** A text is a piece of the answer; a promise holds the stream until it settles; an error ends it. */
export type Step =
  | string
  | Promise<unknown>
  | { thinking: string }
  | ({ toolCall: string; id?: string } & Partial<Pick<ToolCallPart, "arguments" | "invalidArguments">>)
  | LLMError;

export interface Answer {
  steps: Step[];
  stopReason?: AssistantMessage["stopReason"];
  usage?: Partial<Usage>;
}

/** A model behind a stream function that says what a test tells it to. */
export class ScriptedModel {
  readonly model: Model = {
    id: "scripted",
    name: "Scripted",
    api: "openai-completions",
    provider: "test",
    baseUrl: "http://127.0.0.1",
    reasoning: false,
    input: ["text", "image"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 100_000,
    maxTokens: 8_000,
  };
  readonly requests: (ModelContext & { options: StreamOptions })[] = [];
  /** Answers what `play` has no script for. */
  otherwise: ((context: ModelContext) => Step[] | Answer) | undefined;
  readonly #answers: (Step[] | Answer)[] = [];
  #calls = 0;

  play(...answers: (Step[] | Answer)[]): void {
    this.#answers.push(...answers);
  }

  readonly stream: StreamFunction = (_model, context, options) => this.#speak(context, options);

  async *#speak(context: ModelContext, options: StreamOptions): AsyncGenerator<StreamEvent> {
    this.requests.push({ ...context, messages: structuredClone(context.messages), options });
    const script = this.#answers.shift() ?? this.otherwise?.(context);
    if (!script) throw new Error("The test has no answer for this request");
    const { steps, stopReason, usage } = Array.isArray(script) ? { steps: script } : script;
    const message: AssistantMessage = {
      role: "assistant",
      content: [],
      api: this.model.api,
      provider: this.model.provider,
      model: this.model.id,
      usage: { ...EMPTY_USAGE, ...usage },
      stopReason: "stop",
      timestamp: Date.now(),
    };
    const fail = (error: LLMError, reason: "error" | "aborted"): StreamEvent => ({
      type: "error",
      reason,
      error,
      message: { ...message, stopReason: reason, errorMessage: error.message },
    });
    const stopped = new Promise<void>((resolve) => {
      options.signal?.addEventListener("abort", () => resolve());
      if (options.signal?.aborted) resolve();
    });
    for (const step of steps) {
      if (step instanceof Promise) await Promise.race([step, stopped]);
      if (options.signal?.aborted) {
        yield fail(new LLMError("Request was aborted", { code: "cancelled" }), "aborted");
        return;
      }
      if (step instanceof LLMError) {
        yield fail(step, "error");
        return;
      }
      if (typeof step === "string") {
        message.content.push({ type: "text", text: step });
        yield { type: "text_delta", delta: step };
      } else if ("thinking" in step) {
        message.content.push({ type: "thinking", thinking: step.thinking });
        yield { type: "thinking_delta", delta: step.thinking };
      } else if ("toolCall" in step) {
        const {
          toolCall: name,
          id = `call_${++this.#calls}`,
          arguments: input = {},
          invalidArguments,
        } = step;
        const toolCall: ToolCallPart = { type: "toolCall", id, name, arguments: input, invalidArguments };
        message.content.push(toolCall);
        yield { type: "tool_call", toolCall };
      }
    }
    const usesTools = message.content.some((part) => part.type === "toolCall");
    message.stopReason = stopReason ?? (usesTools ? "toolUse" : "stop");
    yield { type: "done", message };
  }
}
