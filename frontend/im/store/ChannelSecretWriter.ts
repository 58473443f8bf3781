import { writeSecretOrDelete } from "../../settings/providers/secretStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("IMChannel");

export function channelSecretName(channelId: string): string {
  return `im:channel:${channelId}:credential`;
}

/** Brings channels' secrets into the host's secret store, one write after another for each, so that the newest stays. */
export class ChannelSecretWriter {
  readonly #unwritten = new Map<string, string>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #onWritten: (channelId: string, secret: string) => void;

  constructor(onWritten: (channelId: string, secret: string) => void) {
    this.#onWritten = onWritten;
  }

  /** An empty secret removes the entry. Settles when the newest is written or refused; never fails. */
  write(channelId: string, secret: string): Promise<void> {
    this.#unwritten.set(channelId, secret);
    return this.#run(channelId);
  }

  /** Whether the secret in memory is newer than what a read of the store would give. */
  isWriting(channelId: string): boolean {
    return this.#unwritten.has(channelId);
  }

  /** A last try for what the store has not taken, before the page goes away. */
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
