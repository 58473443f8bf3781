import { Signal } from "../../shared/Signal.ts";

/** Lets the extensions of one session, and who made it, talk to each other. */
export class EventBus {
  readonly #signals = new Map<string, Signal<unknown>>();

  /** Calls the listeners at once: what they write into `value` stands there afterwards. */
  emit(event: string, value: unknown): void {
    this.#signals.get(event)?.emit(value);
  }

  on(event: string, listener: (value: unknown) => void): () => void {
    const signal = this.#signals.get(event) ?? new Signal<unknown>();
    this.#signals.set(event, signal);
    return signal.on(listener);
  }
}
