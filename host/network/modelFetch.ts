import { type Dispatcher, usualDispatcher } from "./usualDispatcher.ts";

/** How long a model's answer may pause. Until it begins, the vendors' client libraries have limits of their own. */
const LONGEST_PAUSE_MS = 600_000;

const patient: Pick<Dispatcher, "dispatch"> = {
  dispatch(options, handler) {
    return usualDispatcher().dispatch(
      { ...options, headersTimeout: 0, bodyTimeout: LONGEST_PAUSE_MS },
      handler,
    );
  },
};

/**
 * A `fetch` for calls of models. By itself, `fetch` gives up after five minutes of silence, but a model on a slow
 * computer may think longer.
 */
export function modelFetch(fetchFrom: typeof fetch): typeof fetch {
  return (input, init) => fetchFrom(input, { ...init, dispatcher: patient as Dispatcher });
}
