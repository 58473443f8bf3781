/** Returns one text after the other, and begins again after the last, so that the avatar varies what it says. */
export class TurnTaker {
  #next = 0;

  take(texts: readonly string[]): string {
    return texts[this.#next++ % texts.length] ?? "";
  }
}
