import type { StreamEvent } from "../types.ts";
import type { Answer } from "./Answer.ts";

/**
 * The mark before thinking that stands in the answer's text. It is also stored as the signature of such thinking, which
 * then goes back to the model in the same form.
 */
export const THINKING_BEGINS = "<think>";
export const THINKING_ENDS = "</think>";

/**
 * Separates a model's thinking from its answer. Many servers of open models send both as one text, with the thinking
 * first. The text arrives in pieces of any size.
 */
export class InlineThinking {
  readonly #answer: Answer;
  #place: "beginning" | "thinking" | "gap" | "answer" = "beginning";
  /** The last characters received, held back because they may be the beginning of a mark. */
  #held = "";

  constructor(answer: Answer) {
    this.#answer = answer;
  }

  *read(piece: string): Iterable<StreamEvent> {
    this.#held += piece;
    if (this.#place === "beginning") {
      const text = this.#held.trimStart();
      if (text !== THINKING_BEGINS && THINKING_BEGINS.startsWith(text)) return;
      this.#place = text.startsWith(THINKING_BEGINS) ? "thinking" : "answer";
      if (this.#place === "thinking") this.#held = text.slice(THINKING_BEGINS.length);
    }
    if (this.#place === "thinking") {
      // A model that is told not to think still sends the marks, with only blanks between them.
      if (this.#answer.isEmpty) this.#held = this.#held.trimStart();
      const end = this.#held.indexOf(THINKING_ENDS);
      const known = end < 0 ? lengthBeforeMark(this.#held) : end;
      yield* this.#think(this.#held.slice(0, known));
      this.#held = this.#held.slice(end < 0 ? known : end + THINKING_ENDS.length);
      if (end < 0) return;
      this.#place = "gap";
    }
    if (this.#place === "gap") {
      this.#held = this.#held.trimStart();
      if (!this.#held) return;
      this.#place = "answer";
    }
    yield* this.finish();
  }

  /** Passes on the text that `read` has kept back, because a mark such as "</think>" might have begun in it. */
  *finish(): Iterable<StreamEvent> {
    const text = this.#held;
    this.#held = "";
    if (this.#place === "thinking") yield* this.#think(text);
    else if (text) yield this.#answer.text(text);
  }

  *#think(text: string): Iterable<StreamEvent> {
    if (!text) return;
    yield this.#answer.thinking(text);
    this.#answer.signThinking(THINKING_BEGINS);
  }
}

/** The length of the text, not counting a closing mark at its end that has only partly arrived. */
function lengthBeforeMark(text: string): number {
  const begin = text.lastIndexOf("<");
  return begin >= 0 && THINKING_ENDS.startsWith(text.slice(begin)) ? begin : text.length;
}
