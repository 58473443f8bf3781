import type { ChatConversation, ConversationIndex } from "../../../shared/conversation.ts";
import { normalizeConversationExecutionMode } from "../../../shared/run.ts";
import type { PageStorage } from "../storage/pageStorage.ts";
import { buildMeta } from "./buildMeta.ts";

type Entries = ConversationIndex["entries"];

const STORAGE_KEY = "tavo-chat";
const VERSION = 5;
/** Up to here the value held whole conversations, messages included. */
const LAST_LEGACY_VERSION = 3;

/**
 * The page's own copy of the index, for the list to be there before the host answers. Conversations that an old
 * version kept here stay beside it until `forget` says that the host has them.
 */
export class ConversationIndexPersistence {
  readonly #storage: PageStorage;
  #index: Entries = {};
  #legacy: ChatConversation[] = [];

  constructor(storage: PageStorage) {
    this.#storage = storage;
  }

  load(): { index: Entries; legacyConversations: ChatConversation[] } {
    try {
      const { state = {}, version } = JSON.parse(this.#storage.getItem(STORAGE_KEY) ?? "{}");
      const conversations: ChatConversation[] =
        version <= LAST_LEGACY_VERSION ? Object.values(state.conversations ?? {}) : [];
      this.#legacy = conversations.filter(({ messages }) => Array.isArray(messages));
      this.#index = normalizeModes(
        state.conversationIndex ?? Object.fromEntries(this.#legacy.map((each) => [each.id, buildMeta(each)])),
      );
    } catch {}
    return { index: this.#index, legacyConversations: this.#legacy };
  }

  save(index: Entries): void {
    this.#index = index;
    const value =
      this.#legacy.length === 0
        ? { state: { conversationIndex: index }, version: VERSION }
        : {
            state: {
              conversationIndex: index,
              conversations: Object.fromEntries(this.#legacy.map((each) => [each.id, each])),
            },
            version: LAST_LEGACY_VERSION,
          };
    this.#storage.setItem(STORAGE_KEY, JSON.stringify(value));
  }

  /** These conversations need not be kept here any longer. */
  forget(ids: string[]): void {
    const kept = this.#legacy.filter(({ id }) => !ids.includes(id));
    if (kept.length === this.#legacy.length) return;
    this.#legacy = kept;
    this.save(this.#index);
  }
}

/** What comes from a file may hold modes that no version writes any more. */
export function normalizeModes(entries: Entries): Entries {
  return Object.fromEntries(
    Object.entries(entries).map(([id, entry]) => [
      id,
      entry.executionMode
        ? { ...entry, executionMode: normalizeConversationExecutionMode(entry.executionMode) }
        : entry,
    ]),
  );
}
