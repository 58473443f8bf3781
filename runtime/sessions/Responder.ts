import { randomUUID } from "node:crypto";
import { ownReportOf } from "../../shared/failures/Failure.ts";
import type { SessionEvent } from "../loop/SessionEvent.ts";
import { type Answer, emptyAnswer, streamAnswer } from "../loop/streamAnswer.ts";
import { isContextOverflow, namedWindow } from "../models/streaming/refusedRequests.ts";
import type {
  AssistantMessage,
  Message,
  Model,
  ModelContext,
  ReasoningEffort,
  StreamFunction,
  ToolDefinition,
  ToolResultMessage,
} from "../models/types.ts";
import { askAside } from "./askAside.ts";
import { ContextWindow } from "./ContextWindow.ts";
import { modelMessages, saysSomething } from "./modelMessages.ts";
import type { SessionStore } from "./SessionStore.ts";
import { instructionTokens } from "./tokenCounts.ts";
import { withViewablePictures } from "./viewablePictures.ts";

export interface ResponderOptions {
  store: SessionStore;
  model: Model;
  stream: StreamFunction;
  reasoningEffort: ReasoningEffort | undefined;
  isUnattended: boolean | undefined;
  systemPrompt: string;
  tools: readonly ToolDefinition[];
  /** The id of the session entry with the user message that the turn answers. */
  promptId: string;
  signal: AbortSignal;
  emit(event: SessionEvent): void;
  beforeCompaction(messages: Message[]): Promise<void>;
}

/** Gets the model's answers for one turn and records them. */
export class Responder {
  readonly #options: ResponderOptions;
  readonly #window: ContextWindow;

  constructor(options: ResponderOptions) {
    this.#options = options;
    this.#window = new ContextWindow({
      ...options,
      instructions: instructionTokens(options.systemPrompt, options.tools),
      ask: (instructions, text) => this.#askAside(instructions, text),
    });
  }

  /** Gets the model's next answer and records it. If the request fails, the answer carries the error. */
  async respond(): Promise<AssistantMessage> {
    const { model, signal, store, emit } = this.#options;
    let started = false;
    const start = () => {
      if (!started) emit({ type: "message_start", message: emptyAnswer(model) });
      started = true;
    };
    const answer = await this.#ask(start).catch((error) => failedAnswer(model, error));
    const message = this.#settled(signal.aborted && answer.stopReason === "error" ? stopped(answer) : answer);
    start();
    if (saysSomething(message)) store.completeReplacement();
    store.add({ type: "message", message });
    emit({ type: "message_end", message });
    return message;
  }

  /** Puts a failure in the place of an answer, without asking the model. */
  fail(error: Error): void {
    const { model, store, emit } = this.#options;
    const message = failedAnswer(model, error);
    emit({ type: "message_start", message });
    store.add({ type: "message", message });
    emit({ type: "message_end", message });
  }

  /** Records a tool's result. If it is too long for the model, it is shortened. */
  async recordResult(result: ToolResultMessage): Promise<void> {
    const message = this.#window.fitted(await withViewablePictures(result));
    this.#options.store.add({ type: "message", message });
  }

  async #ask(start: () => void): Promise<AssistantMessage> {
    await this.#window.makeRoom();
    let answer = await this.#stream(start);
    for (let tries = 0; tries < 2 && answer.error && isContextOverflow(answer.error); tries++) {
      if (!(await this.#window.shrink(namedWindow(answer.error)))) break;
      answer = await this.#stream(start);
    }
    this.#window.checkCount(answer.message.usage);
    return answer.message;
  }

  #stream(start: () => void): Promise<Answer> {
    const { store, systemPrompt, tools, signal, emit, isUnattended } = this.#options;
    const messages = modelMessages(store.history.remembered);
    const maxTokens = this.#window.answerLimit();
    return streamAnswer(
      () => this.#open({ systemPrompt, messages, tools }, maxTokens),
      signal,
      (delta) => {
        start();
        emit({ type: "message_update", assistantMessageEvent: delta });
      },
      () => emit({ type: "retry" }),
      isUnattended,
    );
  }

  #askAside(instructions: string, text: string) {
    const { signal, reasoningEffort, store } = this.#options;
    return askAside(this.#options, instructions, text, { signal, reasoningEffort, sessionId: store.id });
  }

  #open(context: ModelContext, maxTokens: number) {
    const { model, stream, signal, reasoningEffort, store } = this.#options;
    return stream(model, context, { signal, reasoningEffort, maxTokens, sessionId: store.id });
  }

  #settled(message: AssistantMessage): AssistantMessage {
    const { stopReason, content } = message;
    if (stopReason === "error" || stopReason === "aborted") {
      // Providers may refuse a request with tool calls that nobody has run, or with thoughts that broke off.
      return { ...message, content: content.filter((part) => part.type === "text") };
    }
    const ids = new Set<string>();
    const withOwnId = (part: AssistantMessage["content"][number]) => {
      if (part.type !== "toolCall") return part;
      const isTaken = !part.id || ids.has(part.id) || this.#options.store.history.hasCall(part.id);
      const id = isTaken ? `call_${randomUUID().replaceAll("-", "")}` : part.id;
      ids.add(id);
      return { ...part, id };
    };
    return { ...message, content: content.map(withOwnId) };
  }
}

function failedAnswer(model: Model, error: Error): AssistantMessage {
  return emptyAnswer(model, {
    stopReason: "error",
    errorMessage: error.message ?? String(error),
    failure: ownReportOf(error),
  });
}

function stopped(message: AssistantMessage): AssistantMessage {
  return { ...message, stopReason: "aborted" };
}
