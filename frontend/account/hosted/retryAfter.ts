const DEFAULT_WAIT_MS = 15_000;
const SHORTEST_WAIT_MS = 1000;

/** The wait in milliseconds that a Retry-After header of the token service asks for. It may be 0. */
export function parseRetryAfter(value: string | null, now = Date.now()): number {
  const seconds = secondsOf(value);
  return seconds >= 0 ? seconds * 1000 : untilDate(value, now);
}

/** The wait in milliseconds before the model configuration is asked for again. It is never 0. */
export function retryDelay(value: string | null, now = Date.now()): number {
  const seconds = secondsOf(value);
  return Number.isNaN(seconds) ? untilDate(value, now) : Math.max(SHORTEST_WAIT_MS, seconds * 1000);
}

function secondsOf(value: string | null): number {
  return value?.trim() && Number.isFinite(Number(value)) ? Number(value) : Number.NaN;
}

function untilDate(value: string | null, now: number): number {
  const date = Date.parse(value ?? "");
  return Number.isNaN(date) ? DEFAULT_WAIT_MS : Math.max(SHORTEST_WAIT_MS, date - now);
}
