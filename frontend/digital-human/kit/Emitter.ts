type Handler = (payload: unknown) => void;

/** There is no way to unsubscribe: the handlers go with the session. */
export class Emitter {
  readonly #handlers = new Map<string, Handler[]>();

  on(event: string, handler: Handler): void {
    this.#handlers.set(event, [...(this.#handlers.get(event) ?? []), handler]);
  }

  emit(event: string, payload?: unknown): void {
    for (const handler of this.#handlers.get(event) ?? []) handler(payload);
  }

  clear(): void {
    this.#handlers.clear();
  }
}
