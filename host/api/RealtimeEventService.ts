import { randomBytes } from "node:crypto";

export interface EventSubscriber {
  write(text: string): void;
  /** Names of the wanted events; "*" stands for all. */
  subscriptions: Set<string>;
  /** Called once, when a write has failed and the subscriber has been dropped. */
  onWriteError(): void;
}

/** Sends each event to all open event streams that have subscribed to its name. */
export class RealtimeEventService {
  readonly #subscribers = new Map<string, EventSubscriber>();

  static newId(): string {
    return randomBytes(16).toString("hex");
  }

  add(id: string, subscriber: EventSubscriber): void {
    this.#subscribers.set(id, subscriber);
  }

  remove(id: string): void {
    this.#subscribers.delete(id);
  }

  get size(): number {
    return this.#subscribers.size;
  }

  publish(event: string, data: unknown): void {
    const text = eventText(event, data);
    for (const [id, subscriber] of this.#subscribers) {
      if (!subscriber.subscriptions.has(event) && !subscriber.subscriptions.has("*")) continue;
      try {
        subscriber.write(text);
      } catch {
        this.#subscribers.delete(id);
        subscriber.onWriteError();
      }
    }
  }
}

export function eventText(event: string, data: unknown): string {
  return `event: ${event.replace(/[\r\n]/g, "")}\ndata: ${JSON.stringify(data ?? null)}\n\n`;
}
