/**
 * Returns one of several texts after the other, and begins again after the last, so that the avatar does not always say
 * the same.
 */
export class TurnTaker {
  #next = 0;

  take(texts: readonly string[]): string {
    return texts[this.#next++ % texts.length] ?? "";
  }
}
