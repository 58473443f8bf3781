import { MOST_IN_REQUEST, type RefusedEvent } from "../../../shared/api/conversations.ts";
import type { ConversationJournalEvent } from "../../../shared/conversation.ts";
import { ApiError } from "../../shell/api/localApi.ts";
import { RetryingTask } from "./RetryingTask.ts";

const COMMIT_DELAY_MS = 200;
/** The most characters in one request. A character needs up to three bytes, and the host takes 50 MiB. */
const MAX_CHARACTERS = 8 * 1024 * 1024;

export interface WriteBehindOptions {
  /** Stores the events, all or none. An event that was stored before is skipped by its id. */
  commit: (events: ConversationJournalEvent[]) => Promise<unknown>;
  /** The host can never store this event; the others go on without it. */
  onRefused: (event: ConversationJournalEvent, error: Error) => void;
  /** A commit has failed. Its events wait, and it is repeated. */
  onFailed: (error: Error) => void;
  /** No event of the conversation waits to be stored any more. */
  onSettled: () => void;
}

/**
 * The journal events of one conversation on their way to the host, in order. A newer upsert of a message replaces one
 * that still waits, unless a delete stands between them. The newer one keeps its own event id: the older may already
 * have been stored by a commit whose answer got lost, and the host skips an id that it knows.
 */
export class ConversationWriteBehind {
  readonly #options: WriteBehindOptions;
  readonly #save = new RetryingTask(() => this.#sendWaiting(), COMMIT_DELAY_MS);
  #waiting: ConversationJournalEvent[] = [];
  #sending: readonly ConversationJournalEvent[] = [];
  /** By message id, the place in `#waiting` of an upsert that a newer one may replace. */
  #upserts = new Map<string, number>();
  #refusals = 0;

  constructor(options: WriteBehindOptions) {
    this.#options = options;
  }

  enqueue(event: ConversationJournalEvent): void {
    this.#add(event);
    this.#save.schedule();
  }

  /** Sends the host all events that it has not got yet. False if it refused one of them for good. */
  async flush(): Promise<boolean> {
    const refusals = this.#refusals;
    await this.#save.flush();
    return refusals === this.#refusals;
  }

  /** The events that the host may not have stored yet, in order. */
  get unconfirmed(): ConversationJournalEvent[] {
    return [...this.#sending, ...this.#waiting];
  }

  /** Drops the events that the host has not got yet. Resolves when no request is under way any more. */
  async discard(): Promise<void> {
    this.#take();
    await this.#save.cancel();
    this.#take();
    this.#options.onSettled();
  }

  #add(event: ConversationJournalEvent): void {
    if (event.type !== "message.upsert") {
      this.#upserts.clear();
      this.#waiting.push(event);
      return;
    }
    const place = this.#upserts.get(event.message.id) ?? this.#waiting.length;
    this.#waiting[place] = event;
    this.#upserts.set(event.message.id, place);
  }

  #take(): ConversationJournalEvent[] {
    const events = this.#waiting;
    this.#waiting = [];
    this.#upserts.clear();
    return events;
  }

  async #sendWaiting(): Promise<void> {
    const unsent = this.#take();
    this.#sending = unsent;
    try {
      while (unsent.length > 0) {
        const batch = unsent.slice(0, requestLength(unsent));
        try {
          await this.#options.commit(batch);
          unsent.splice(0, batch.length);
        } catch (error) {
          const [refused] = unsent.splice(refusedIndex(error, batch), 1);
          this.#refusals++;
          this.#options.onRefused(refused as ConversationJournalEvent, error as Error);
        }
      }
      this.#options.onSettled();
    } catch (error) {
      for (const event of [...unsent, ...this.#take()]) this.#add(event);
      this.#options.onFailed(error as Error);
      throw error;
    } finally {
      this.#sending = [];
    }
  }
}

/** How many of the events one request can carry. */
function requestLength(events: ConversationJournalEvent[]): number {
  if (events.length === 1) return 1;
  let characters = 0;
  const end = events.slice(0, MOST_IN_REQUEST.events).findIndex((event) => {
    characters += JSON.stringify(event).length;
    return characters > MAX_CHARACTERS;
  });
  return end === -1 ? Math.min(events.length, MOST_IN_REQUEST.events) : Math.max(end, 1);
}

/** The place in the batch of an event that the host can never store. Any other error is thrown again: it may pass. */
function refusedIndex(error: unknown, batch: ConversationJournalEvent[]): number {
  if (error instanceof ApiError) {
    const { eventIndex } = Object(error.details) as Partial<RefusedEvent>;
    if (eventIndex !== undefined && eventIndex < batch.length) return eventIndex;
    if (error.code === "BODY_TOO_LARGE" && batch.length === 1) return 0;
  }
  throw error;
}
