import { isProxyTimeoutError } from "../../shell/api/proxyFetch.ts";

const MARGIN_MS = 5000;
const FIRST_RETRY_MS = 3000;
const LONGEST_RETRY_MS = 60_000;
const PAUSE_AFTER_TIMEOUT_MS = 250;

/** How long the polls of one bot may take, and how long to wait after one that failed. */
export class WeChatPollingPolicy {
  #holdMs = 35_000;
  #hasSucceeded = false;
  /** In a row. */
  failures = 0;

  get requestTimeoutMs(): number {
    return this.#holdMs + MARGIN_MS;
  }

  /** The server says how long it holds a poll open; what makes no sense changes nothing. */
  accept(holdMs: unknown): void {
    const isSensible = typeof holdMs === "number" && holdMs >= 1000 && holdMs <= 120_000;
    if (isSensible) this.#holdMs = Math.round(holdMs);
  }

  succeeded(): void {
    this.#hasSucceeded = true;
    this.failures = 0;
  }

  /** A poll that ends without an answer is what a quiet bot looks like, once the server has been reached at all. */
  failed(error: unknown): number {
    if (this.#hasSucceeded && isProxyTimeoutError(error)) {
      this.failures = 0;
      return PAUSE_AFTER_TIMEOUT_MS;
    }
    this.failures++;
    return Math.min(FIRST_RETRY_MS * 2 ** (this.failures - 1), LONGEST_RETRY_MS);
  }
}
