import type { PageStorage } from "./pageStorage.ts";
import { RetryingTask } from "./RetryingTask.ts";

const STORAGE_KEY = "tavo-conversation-removals";

export interface ConversationRemoval {
  conversationId: string;
  /**
   * The conversation's folder. If it is an empty scratch folder that nobody needs any more, the host deletes it too.
   */
  workspacePath: string | null;
}

/** Deleted conversations that the host may still hold. They are remembered until it has removed them. */
export class ConversationRemovals {
  readonly #storage: PageStorage;
  readonly #remove: (removal: ConversationRemoval) => Promise<unknown>;
  readonly #save = new RetryingTask(() => this.#removeAll(), 0);
  #removals: ConversationRemoval[];

  constructor(storage: PageStorage, remove: (removal: ConversationRemoval) => Promise<unknown>) {
    this.#storage = storage;
    this.#remove = remove;
    this.#removals = readRemovals(storage);
  }

  has(conversationId: string): boolean {
    return this.#removals.some((removal) => removal.conversationId === conversationId);
  }

  add(...removals: ConversationRemoval[]): void {
    this.#keep([...this.#removals, ...removals]);
    this.#save.schedule();
  }

  /** Continues the removals that an earlier page did not finish. */
  resume(): void {
    if (this.#removals.length > 0) this.#save.schedule();
  }

  async #removeAll(): Promise<void> {
    const outcomes = await Promise.allSettled(
      this.#removals.map(async (removal) => {
        await this.#remove(removal);
        this.#removals = this.#removals.filter((other) => other !== removal);
      }),
    );
    // Store the list once, not after each of thousands of removals. If the page closes before that, the next page
    // repeats some removals, which does no harm.
    this.#keep(this.#removals);
    const failure = outcomes.find((outcome) => outcome.status === "rejected");
    if (failure) throw failure.reason;
  }

  #keep(removals: ConversationRemoval[]): void {
    this.#removals = removals;
    if (removals.length === 0) this.#storage.removeItem(STORAGE_KEY);
    else this.#storage.setItem(STORAGE_KEY, JSON.stringify(removals));
  }
}

function readRemovals(storage: PageStorage): ConversationRemoval[] {
  try {
    return JSON.parse(storage.getItem(STORAGE_KEY) ?? "[]");
  } catch {
    return [];
  }
}
