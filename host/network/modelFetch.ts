type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** How long an answer may pause. Until it begins, the vendors' clients keep their own limit. */
const LONGEST_PAUSE_MS = 600_000;

/** Where Node and its packages find what carries out every `fetch`, proxies included. */
const USUAL_DISPATCHER = Symbol.for("undici.globalDispatcher.2");

const patient: Pick<Dispatcher, "dispatch"> = {
  dispatch(options, handler) {
    const { [USUAL_DISPATCHER]: usual } = globalThis as unknown as { [USUAL_DISPATCHER]: Dispatcher };
    return usual.dispatch({ ...options, headersTimeout: 0, bodyTimeout: LONGEST_PAUSE_MS }, handler);
  },
};

/** For calls of models: `fetch` by itself gives up after five silent minutes, which a slow computer needs to think. */
export function modelFetch(fetchFrom: typeof fetch): typeof fetch {
  return (input, init) => fetchFrom(input, { ...init, dispatcher: patient as Dispatcher });
}
