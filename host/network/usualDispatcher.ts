export type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** Where Node and its packages find what carries out every `fetch`, proxies included. */
const USUAL_DISPATCHER = Symbol.for("undici.globalDispatcher.2");

const place = globalThis as unknown as { [USUAL_DISPATCHER]: Dispatcher };

export function usualDispatcher(): Dispatcher {
  return place[USUAL_DISPATCHER];
}

export function setUsualDispatcher(dispatcher: Dispatcher): void {
  place[USUAL_DISPATCHER] = dispatcher;
}
