import { type Dispatcher, usualDispatcher } from "./usualDispatcher.ts";

/** How long an answer may pause. Until it begins, the vendors' clients keep their own limit. */
const LONGEST_PAUSE_MS = 600_000;

const patient: Pick<Dispatcher, "dispatch"> = {
  dispatch(options, handler) {
    return usualDispatcher().dispatch(
      { ...options, headersTimeout: 0, bodyTimeout: LONGEST_PAUSE_MS },
      handler,
    );
  },
};

/** For calls of models: `fetch` by itself gives up after five silent minutes, which a slow computer needs to think. */
export function modelFetch(fetchFrom: typeof fetch): typeof fetch {
  return (input, init) => fetchFrom(input, { ...init, dispatcher: patient as Dispatcher });
}
