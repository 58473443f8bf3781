import type { ListedConversations } from "../chat/chatState.ts";

const DELAY_MS = 300;

/** Saves the newest index after a while: a burst of changes costs one write. */
export class DeferredConversationIndexPersistence {
  readonly #persistence: { save(index: ListedConversations): void };
  #pending: ListedConversations | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(persistence: { save(index: ListedConversations): void }) {
    this.#persistence = persistence;
  }

  schedule(index: ListedConversations): void {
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
