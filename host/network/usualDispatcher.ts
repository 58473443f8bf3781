export type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** Where Node and its packages find what carries out every `fetch`, proxies included. */
const USUAL_DISPATCHER = Symbol.for("undici.globalDispatcher.2");

/** To be asked for at each request: it changes with the system's proxy. */
export function usualDispatcher(): Dispatcher {
  return (globalThis as unknown as { [USUAL_DISPATCHER]: Dispatcher })[USUAL_DISPATCHER];
}
