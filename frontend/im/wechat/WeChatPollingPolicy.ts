import { isProxyTimeoutError } from "../../shell/api/proxyFetch.ts";

const MARGIN_MS = 5000;
const FIRST_RETRY_MS = 3000;
const LONGEST_RETRY_MS = 60_000;
const PAUSE_AFTER_TIMEOUT_MS = 250;

/** Decides how long a bot's poll may take, and how long to wait after a failed one. */
export class WeChatPollingPolicy {
  #holdMs = 35_000;
  #hasSucceeded = false;
  /** How many polls in a row have failed. */
  failures = 0;

  get requestTimeoutMs(): number {
    return this.#holdMs + MARGIN_MS;
  }

  /** The server says for how long it holds a poll open. A value outside of 1 to 120 seconds is ignored. */
  accept(holdMs: unknown): void {
    const isSensible = typeof holdMs === "number" && holdMs >= 1000 && holdMs <= 120_000;
    if (isSensible) this.#holdMs = Math.round(holdMs);
  }

  succeeded(): void {
    this.#hasSucceeded = true;
    this.failures = 0;
  }

  /**
   * Returns how long to wait before the next poll. A time-out is no failure once the server has answered: it also
   * happens when nobody writes to the bot.
   */
  failed(error: unknown): number {
    if (this.#hasSucceeded && isProxyTimeoutError(error)) {
      this.failures = 0;
      return PAUSE_AFTER_TIMEOUT_MS;
    }
    this.failures++;
    return Math.min(FIRST_RETRY_MS * 2 ** (this.failures - 1), LONGEST_RETRY_MS);
  }
}
