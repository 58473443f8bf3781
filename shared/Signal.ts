import { callListener } from "./callListener.ts";

/** One kind of event. `on` returns the function that removes the listener. */
export class Signal<Value = void> {
  readonly #listeners = new Set<(value: Value) => void>();

  on(listener: (value: Value) => void): () => void {
    // Wrapped, since a `Set` holds each function only once: the same listener may be registered twice, and each
    // registration is removed by itself.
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
