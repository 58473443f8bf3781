import type { PageStorage } from "./pageStorage.ts";

const STORAGE_KEY = "tavo-conversation-unsent";

/**
 * The conversations whose index entry the host may only have as it was before. They are remembered beyond the page,
 * which can be loaded anew before the index is sent.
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

  add(conversationIds: readonly string[]): void {
    const all = new Set([...this.#ids, ...conversationIds]);
    if (all.size === this.#ids.size) return;
    this.#ids = all;
    this.#storage.setItem(STORAGE_KEY, JSON.stringify([...all]));
  }

  clear(): void {
    this.#ids = new Set();
    this.#storage.removeItem(STORAGE_KEY);
  }
}

function readIds(storage: PageStorage): ReadonlySet<string> {
  try {
    return new Set(JSON.parse(storage.getItem(STORAGE_KEY) ?? "[]"));
  } catch {
    return new Set();
  }
}
