import type { ConversationIndex } from "../../../shared/conversation.ts";

type Entries = ConversationIndex["entries"];

const DELAY_MS = 300;

/** Saves the newest index when the page is idle: a burst of changes costs one write. */
export class DeferredConversationIndexPersistence {
  readonly #persistence: { save(index: Entries): void };
  #pending: Entries | undefined;
  #cancelWait = () => {};

  constructor(persistence: { save(index: Entries): void }) {
    this.#persistence = persistence;
  }

  schedule(index: Entries): void {
    this.#pending = index;
    this.#cancelWait();
    this.#cancelWait = whenIdle(() => this.flush(), DELAY_MS);
  }

  flush(): void {
    this.#cancelWait();
    if (!this.#pending) return;
    this.#persistence.save(this.#pending);
    this.#pending = undefined;
  }
}

/** Runs the task at an idle moment, at the latest after the limit. Returns what cancels it. */
function whenIdle(task: () => void, limitMs: number): () => void {
  if (typeof requestIdleCallback === "undefined") {
    const timer = setTimeout(task, limitMs);
    return () => clearTimeout(timer);
  }
  const handle = requestIdleCallback(task, { timeout: limitMs });
  return () => cancelIdleCallback(handle);
}
