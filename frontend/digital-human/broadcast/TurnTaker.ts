/** Gives one text after the other, and begins again after the last. */
export class TurnTaker {
  #next = 0;

  take(texts: readonly string[]): string {
    return texts[this.#next++ % texts.length] ?? "";
  }
}
