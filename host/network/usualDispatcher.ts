export type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** The global symbol under which Node and its packages find the dispatcher that carries out every `fetch`. */
const USUAL_DISPATCHER = Symbol.for("undici.globalDispatcher.2");

const place = globalThis as unknown as { [USUAL_DISPATCHER]: Dispatcher };

export function usualDispatcher(): Dispatcher {
  return place[USUAL_DISPATCHER];
}

export function setUsualDispatcher(dispatcher: Dispatcher): void {
  place[USUAL_DISPATCHER] = dispatcher;
}
