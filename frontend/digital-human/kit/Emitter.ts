type Handler = (payload: unknown) => void;

/** Handlers cannot be removed one by one, because they are all needed until the session ends. */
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
