import { Signal } from "../../shared/Signal.ts";

/**
 * Events through which the extensions of one session talk to each other, and to the code that has created the session.
 */
export class EventBus {
  readonly #signals = new Map<string, Signal<unknown>>();

  /** All listeners have run when this returns. So a listener can answer by writing into `value`. */
  emit(event: string, value: unknown): void {
    this.#signals.get(event)?.emit(value);
  }

  on(event: string, listener: (value: unknown) => void): () => void {
    const signal = this.#signals.get(event) ?? new Signal<unknown>();
    this.#signals.set(event, signal);
    return signal.on(listener);
  }
}
