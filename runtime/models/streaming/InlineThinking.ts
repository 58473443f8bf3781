import type { StreamEvent } from "../types.ts";
import type { Answer } from "./Answer.ts";

/** Also the signature of such thinking, by which it goes back to its model as it came. */
export const THINKING_BEGINS = "<think>";
export const THINKING_ENDS = "</think>";

/** Many servers of open models leave the thinking in the text, before the answer. It arrives in pieces of any size. */
export class InlineThinking {
  readonly #answer: Answer;
  readonly #beginsInThought: boolean;
  #place: "beginning" | "thinking" | "gap" | "answer" = "beginning";
  /** What may still turn out to be a mark. */
  #held = "";
  /** No mark has begun these thoughts: earlier answers of this server began with thoughts, so this one should, too. */
  #isAssumed = false;
  #thoughts = "";

  constructor(answer: Answer, beginsInThought = false) {
    this.#answer = answer;
    this.#beginsInThought = beginsInThought;
  }

  *read(piece: string): Iterable<StreamEvent> {
    this.#held += piece;
    if (this.#place === "beginning") {
      const text = this.#held.trimStart();
      if (text !== THINKING_BEGINS && THINKING_BEGINS.startsWith(text)) return;
      const isMarked = text.startsWith(THINKING_BEGINS);
      if (isMarked) this.#held = text.slice(THINKING_BEGINS.length);
      // Not where the thoughts have come in a member of their own.
      this.#isAssumed = !isMarked && this.#beginsInThought && this.#answer.isEmpty;
      this.#place = isMarked || this.#isAssumed ? "thinking" : "answer";
    }
    if (this.#place === "thinking") {
      // A model that is told not to think leaves the marks with nothing between them.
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

  /** Passes on what was held back. */
  *finish(): Iterable<StreamEvent> {
    const text = this.#held;
    this.#held = "";
    if (this.#place !== "thinking") {
      if (text) yield this.#answer.text(text);
      return;
    }
    yield* this.#think(text);
    // The mark of their end never came: it was the answer.
    if (this.#isAssumed) yield this.#answer.text(this.#thoughts);
  }

  *#think(text: string): Iterable<StreamEvent> {
    if (!text) return;
    this.#thoughts += text;
    yield this.#answer.thinking(text);
    this.#answer.signThinking(THINKING_BEGINS);
  }
}

/** Without a last mark that has only begun. */
function lengthBeforeMark(text: string): number {
  const begin = text.lastIndexOf("<");
  return begin >= 0 && THINKING_ENDS.startsWith(text.slice(begin)) ? begin : text.length;
}
