import type { ConversationIndex } from "../../../shared/conversation.ts";

type Entries = ConversationIndex["entries"];

const DELAY_MS = 300;

/** Saves the newest index after a while: a burst of changes costs one write. */
export class DeferredConversationIndexPersistence {
  readonly #persistence: { save(index: Entries): void };
  #pending: Entries | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(persistence: { save(index: Entries): void }) {
    this.#persistence = persistence;
  }

  schedule(index: Entries): void {
    this.#pending = index;
    this.#timer ??= setTimeout(() => this.flush(), DELAY_MS);
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#pending) return;
    this.#persistence.save(this.#pending);
    this.#pending = undefined;
  }
}
