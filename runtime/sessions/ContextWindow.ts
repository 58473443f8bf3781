import { Failure } from "../../shared/failures/Failure.ts";
import type { SessionEvent } from "../loop/SessionEvent.ts";
import type { Message, Model, ToolResultMessage, Usage } from "../models/types.ts";
import type { RecordedMessage } from "./SessionHistory.ts";
import type { SessionStore } from "./SessionStore.ts";
import { shortened } from "./shortened.ts";
import { type AskModel, summarize } from "./summarize.ts";
import { answerLimit, messageTokens, requestLimit, requestTokens, sumOf } from "./tokenCounts.ts";

/** The share of the context window that stays free, because token counts are estimates. */
const SAFETY_MARGIN = 0.02;

/** We may estimate too many tokens, but every model counts at least this share of our estimate. */
const SUREST_SHARE = 0.6;

/**
 * An answer and its tool results may take up this share of the space beside instructions and prompt. A summary spares
 * the newest messages up to half of that space, so the model still reads these in full.
 */
const LATEST_SHARE = 0.45;

/** A tool result is not shortened to fewer tokens than this: less would tell the model nothing. */
const SMALLEST_RESULT = 200;

export interface ContextWindowOptions {
  store: SessionStore;
  model: Model;
  /** Tokens of the system prompt and the tool definitions. */
  instructions: number;
  /** The id of the session entry with the user message that the turn answers. */
  promptId: string;
  ask: AskModel;
  beforeCompaction(messages: Message[]): Promise<void>;
  emit(event: SessionEvent): void;
}

/** Keeps the requests of one turn within the model's context window: older messages give way to a summary. */
export class ContextWindow {
  readonly #options: ContextWindowOptions;
  #size: number;

  constructor(options: ContextWindowOptions) {
    this.#options = options;
    this.#size = options.model.contextWindow;
  }

  /**
   * Makes the next request fit into the model's context window. If it can't be made short enough, fails with a message
   * for the user.
   */
  async makeRoom(): Promise<void> {
    const { instructions } = this.#options;
    const limit = this.#limit();
    if (instructions > limit) {
      throw new Failure("models.contextTooSmall", {
        needed: instructions + this.#size - limit,
        size: this.#size,
      });
    }
    if (this.#requestTokens() <= limit) return;
    if (!(await this.#compact()) || this.#requestTokens() > limit) {
      throw new Failure("models.messageTooLong", { size: this.#size });
    }
  }

  /**
   * Makes the next request smaller, after the provider has refused one as too long. `named` is the size of the context
   * window, if the provider's error tells it.
   */
  async shrink(named = this.#size): Promise<boolean> {
    if (named < this.#size) {
      this.#size = named;
      // If the messages fit into the smaller window, the next request only asks for a shorter answer. Otherwise this
      // summarizes older messages.
      await this.makeRoom();
      return true;
    }
    this.#size = Math.min(named, Math.floor(this.#requestTokens() * 0.75));
    return this.#compact();
  }

  /**
   * Notices that the server has cut the request. Ollama silently drops the beginning of a request that is too long, and
   * the instructions with it. Older versions don't tell their window, but a count that is a multiple of 1024 and too
   * low shows such a cut. Other low counts leave out what the server had cached.
   */
  checkCount({ input, cacheRead, cacheWrite }: Usage): void {
    const size = input + cacheRead + cacheWrite;
    const needed = this.#options.instructions;
    if (size > 0 && size % 1024 === 0 && size < needed * SUREST_SHARE)
      throw new Failure("models.contextTooSmall", { needed, size });
  }

  /** The longest answer that the provider accepts beside the next request. */
  answerLimit(): number {
    return answerLimit(this.#options.model, this.#usable() - this.#requestTokens());
  }

  /**
   * Shortens a tool result so far that a summary of older messages need not cover it. Otherwise the model would find
   * only the gist of what it has just asked for, and would ask again, for ever.
   */
  fitted(result: ToolResultMessage): ToolResultMessage {
    const { store, instructions, promptId } = this.#options;
    const { messages } = store.history;
    const prompt = sumOf(messages.filter(({ id }) => id === promptId));
    const answer = messages.slice(messages.findLastIndex(({ message }) => message.role === "assistant"));
    const isLast = answer.length === toolCalls(answer[0]?.message);
    const room = (this.#limit() - instructions - prompt) * LATEST_SHARE - sumOf(answer);
    const share = Math.max(SMALLEST_RESULT, isLast ? room : room / 2) / messageTokens(result);
    if (share >= 1) return result;
    const content = result.content.map((part) =>
      part.type === "text" ? { ...part, text: shortened(part.text, part.text.length * share) } : part,
    );
    return { ...result, content, isShortened: true };
  }

  #limit(): number {
    return requestLimit(this.#options.model, this.#usable());
  }

  #usable(): number {
    return Math.floor(this.#size * (1 - SAFETY_MARGIN));
  }

  #requestTokens(): number {
    return requestTokens(this.#options.store.history, this.#options.instructions);
  }

  async #compact(): Promise<boolean> {
    const { store, instructions, promptId, emit } = this.#options;
    const { summary: earlierSummary, recent } = store.history.remembered;
    // Keeps at most half of the tokens: even if our estimates are far off, the request must get shorter.
    const kept = newest(recent, Math.min(this.#limit() - instructions, sumOf(recent)) / 2);
    const covered = recent.slice(0, recent.length - kept.length);
    const last = covered.at(-1);
    if (!last || covered.every(({ id }) => id === promptId)) return false;
    emit({ type: "compaction", isRunning: true });
    const summing = this.#summarize(
      covered.map(({ message }) => message),
      earlierSummary,
    );
    const { summary, usage } = await summing.finally(() => emit({ type: "compaction", isRunning: false }));
    const prompt = kept.some(({ id }) => id === promptId) ? undefined : promptId;
    store.add({ type: "compaction", summary, coveredUntil: last.id, prompt, usage });
    return true;
  }

  async #summarize(messages: Message[], earlierSummary: string | undefined) {
    const { ask, beforeCompaction } = this.#options;
    await beforeCompaction(messages);
    return summarize(ask, messages, earlierSummary, this.#limit() / 2);
  }
}

function toolCalls(message: Message | undefined): number {
  const content = message?.role === "assistant" ? message.content : [];
  return content.filter((part) => part.type === "toolCall").length;
}

/** The newest messages that fit into `room`, never a tool result without its call. */
function newest(messages: readonly RecordedMessage[], room: number): readonly RecordedMessage[] {
  let start = messages.length;
  let size = 0;
  for (let position = messages.length - 1; position >= 0; position--) {
    const { message } = messages[position] as RecordedMessage;
    size += messageTokens(message);
    if (size > room) break;
    if (message.role !== "toolResult") start = position;
  }
  return messages.slice(start);
}
