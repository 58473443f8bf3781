import { readSecret, setSecret } from "../../settings/providers/secretStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("WeChat");

const SECRET_NAME = "wechat:ctx";

/**
 * The latest context token of each WeChat user who has written. Without it he can't be answered. The bots of all
 * channels share these tokens.
 */
class ContextTokens {
  readonly #tokens = new Map<string, string>();
  #isLoaded = false;
  #writing: Promise<void> | undefined;
  #isStale = false;

  /**
   * Adds the saved tokens to those that have come since the start, which are newer and stay. Never fails: if the secret
   * store can't be read, the next call tries again.
   */
  async load(): Promise<void> {
    if (this.#isLoaded) return;
    try {
      for (const [user, token] of pairsIn(await readSecret(SECRET_NAME))) {
        if (!this.#tokens.has(user)) this.#tokens.set(user, token);
      }
      this.#isLoaded = true;
    } catch (error) {
      log.warn("The context tokens could not be read", error);
    }
  }

  get(user: string): string | undefined {
    return this.#tokens.get(user);
  }

  set(user: string, token: string): void {
    if (this.#tokens.get(user) === token) return;
    this.#tokens.set(user, token);
    this.#isStale = true;
    this.#writing ??= this.#write().finally(() => {
      this.#writing = undefined;
    });
  }

  /** Saves the tokens, one write after another, so that the newest ones are what stays. */
  async #write(): Promise<void> {
    await this.load();
    // If the saved tokens could not be loaded, nothing is written: it would delete the tokens of all other users.
    while (this.#isLoaded && this.#isStale) {
      this.#isStale = false;
      await setSecret(SECRET_NAME, JSON.stringify([...this.#tokens])).catch((error) =>
        log.warn("The context tokens were not saved", error),
      );
    }
  }
}

export const contextTokens = new ContextTokens();

function pairsIn(text: string | null): [user: string, token: string][] {
  try {
    const pairs: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(pairs) ? pairs.filter((pair) => Array.isArray(pair) && pair.length === 2) : [];
  } catch {
    return [];
  }
}
