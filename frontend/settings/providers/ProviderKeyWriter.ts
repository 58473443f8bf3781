import { delay } from "../../shell/boot/backendHealth.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { writeProviderKey } from "./secretStore.ts";

const log = createLogger("secrets");

const RETRY_MS = 5000;

/**
 * Writes changed API keys into the secret store. For each provider there is one write at a time, and the newest key
 * wins. If a write fails, the user is told, and it is repeated as long as the page lives.
 */
export class ProviderKeyWriter {
  readonly #unwritten = new Map<string, string>();
  readonly #running = new Set<string>();
  readonly #refused = new Set<string>();
  readonly #onRefusedChange: (providerIds: string[]) => void;

  constructor(onRefusedChange: (providerIds: string[]) => void) {
    this.#onRefusedChange = onRefusedChange;
  }

  /** An empty key removes the entry. */
  write(providerId: string, key: string): void {
    this.#unwritten.set(providerId, key);
    if (!this.#running.has(providerId)) void this.#run(providerId);
  }

  /** Whether the provider's key is not stored yet. The key in memory is then newer than the one in the secret store. */
  isWriting(providerId: string): boolean {
    return this.#unwritten.has(providerId);
  }

  /** Drops the keys that are not written yet, because the user has deleted all keys. */
  forget(providerIds: string[]): void {
    for (const id of providerIds) this.#settle(id);
  }

  /** Tries once more to store the keys that are not stored yet, before the page goes away. */
  async flush(): Promise<void> {
    await Promise.all([...this.#unwritten.keys()].map((id) => this.#writeOnce(id)));
  }

  async #run(providerId: string): Promise<void> {
    this.#running.add(providerId);
    while (this.#unwritten.has(providerId)) {
      if (!(await this.#writeOnce(providerId))) await delay(RETRY_MS);
    }
    this.#running.delete(providerId);
  }

  async #writeOnce(providerId: string): Promise<boolean> {
    const key = this.#unwritten.get(providerId) ?? "";
    try {
      await writeProviderKey(providerId, key);
    } catch (error) {
      this.#reportRefusal(providerId, error);
      return false;
    }
    if (this.#unwritten.get(providerId) === key) this.#settle(providerId);
    return true;
  }

  #settle(providerId: string): void {
    this.#unwritten.delete(providerId);
    if (this.#refused.delete(providerId)) this.#onRefusedChange([...this.#refused]);
  }

  #reportRefusal(providerId: string, error: unknown): void {
    if (this.#refused.has(providerId)) return;
    log.warn(`write failed (${providerId})`, error);
    this.#refused.add(providerId);
    this.#onRefusedChange([...this.#refused]);
    if (this.#refused.size > 1) return;
    const { keyNotSavedTitle, keyNotSavedDetail } = getI18n().settings;
    useToastStore
      .getState()
      .addToast({ type: "error", title: keyNotSavedTitle, message: keyNotSavedDetail, duration: 8000 });
  }
}
