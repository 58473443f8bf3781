import { callListener } from "./callListener.ts";

/** One kind of event. `on` returns the function that removes the listener. */
export class Signal<Value = void> {
  readonly #listeners = new Set<(value: Value) => void>();

  on(listener: (value: Value) => void): () => void {
    // A wrapper of its own keeps two registrations of one function apart.
    const entry = (value: Value) => listener(value);
    this.#listeners.add(entry);
    return () => {
      this.#listeners.delete(entry);
    };
  }

  emit(value: Value): void {
    for (const listener of [...this.#listeners]) callListener(listener, value);
  }
}
