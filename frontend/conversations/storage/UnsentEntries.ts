import type { PageStorage } from "./pageStorage.ts";

const STORAGE_KEY = "tavo-conversation-unsent";

/**
 * Ids of the conversations whose latest index entry the host may not have yet. They are kept in the page's local
 * storage, since the page can be reloaded before it has sent them.
 */
export class UnsentEntries {
  readonly #storage: PageStorage;
  #ids: ReadonlySet<string>;

  constructor(storage: PageStorage) {
    this.#storage = storage;
    this.#ids = readIds(storage);
  }

  has(conversationId: string): boolean {
    return this.#ids.has(conversationId);
  }

  [Symbol.iterator](): Iterator<string> {
    return this.#ids.values();
  }

  add(conversationIds: readonly string[]): void {
    this.#keep(new Set([...this.#ids, ...conversationIds]));
  }

  delete(conversationIds: readonly string[]): void {
    const left = new Set(this.#ids);
    for (const id of conversationIds) left.delete(id);
    this.#keep(left);
  }

  #keep(ids: ReadonlySet<string>): void {
    if (ids.size === this.#ids.size) return;
    this.#ids = ids;
    if (ids.size === 0) this.#storage.removeItem(STORAGE_KEY);
    else this.#storage.setItem(STORAGE_KEY, JSON.stringify([...ids]));
  }
}

function readIds(storage: PageStorage): ReadonlySet<string> {
  try {
    return new Set(JSON.parse(storage.getItem(STORAGE_KEY) ?? "[]"));
  } catch {
    return new Set();
  }
}
