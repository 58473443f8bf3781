import { writeSecretOrDelete } from "../../settings/providers/secretStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("IMChannel");

export function channelSecretName(channelId: string): string {
  return `im:channel:${channelId}:credential`;
}

/**
 * Writes the channels' secrets into the host's secret store. The writes for one channel follow one another, so that its
 * newest secret is the one that stays.
 */
export class ChannelSecretWriter {
  readonly #unwritten = new Map<string, string>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #onWritten: (channelId: string, secret: string) => void;

  constructor(onWritten: (channelId: string, secret: string) => void) {
    this.#onWritten = onWritten;
  }

  /**
   * An empty `secret` removes the entry from the store. Resolves when the newest secret has been written or refused;
   * never fails.
   */
  write(channelId: string, secret: string): Promise<void> {
    this.#unwritten.set(channelId, secret);
    return this.#run(channelId);
  }

  /**
   * Whether the secret store still has to get a newer secret of this channel, so that what it returns now is out of
   * date.
   */
  isWriting(channelId: string): boolean {
    return this.#unwritten.has(channelId);
  }

  /** Tries once more, before the page closes, to write the secrets that the store has not accepted yet. */
  async flush(): Promise<void> {
    await Promise.all([...this.#unwritten.keys()].map((id) => this.#run(id)));
  }

  #run(channelId: string): Promise<void> {
    const running = this.#running.get(channelId) ?? this.#writeAll(channelId);
    this.#running.set(channelId, running);
    return running;
  }

  async #writeAll(channelId: string): Promise<void> {
    try {
      for (let secret = this.#unwritten.get(channelId); secret !== undefined; ) {
        await writeSecretOrDelete(channelSecretName(channelId), secret);
        const newest = this.#unwritten.get(channelId);
        if (newest === secret) {
          this.#unwritten.delete(channelId);
          this.#onWritten(channelId, secret);
          return;
        }
        secret = newest;
      }
    } catch (error) {
      log.warn(`The secret of channel ${channelId} was not saved`, error);
    } finally {
      this.#running.delete(channelId);
    }
  }
}
