import type { ChatConversation, ConversationIndex } from "../../../shared/conversation.ts";
import { normalizeConversationExecutionMode } from "../../../shared/run.ts";
import type { ListedConversations } from "../chat/chatState.ts";
import type { PageStorage } from "../storage/pageStorage.ts";
import type { UnsentEntries } from "../storage/UnsentEntries.ts";
import { buildMeta } from "./buildMeta.ts";

const STORAGE_KEY = "tavo-chat";
const VERSION = 5;
/** Up to this version the stored value held whole conversations with their messages. */
const LAST_LEGACY_VERSION = 3;

/**
 * The copy is only a first view of the list. All entries could fill the page's local storage, which other stores need
 * too.
 */
const MAX_ENTRIES = 300;

/**
 * The page's own copy of the index, so that the list is there before the host answers. It holds the pinned and the
 * newest entries, and those that the host does not have yet. Conversations that an old version stored here with all
 * their messages are kept until `forget` is called.
 */
export class ConversationIndexPersistence {
  readonly #storage: PageStorage;
  readonly #unsent: Pick<UnsentEntries, "has">;
  #index: ListedConversations = new Map();
  #legacy: ChatConversation[] = [];

  constructor(storage: PageStorage, unsent: Pick<UnsentEntries, "has">) {
    this.#storage = storage;
    this.#unsent = unsent;
  }

  load(): { index: ListedConversations; legacyConversations: ChatConversation[] } {
    try {
      const { state = {}, version } = JSON.parse(this.#storage.getItem(STORAGE_KEY) ?? "{}");
      const conversations: ChatConversation[] =
        version <= LAST_LEGACY_VERSION ? Object.values(state.conversations ?? {}) : [];
      this.#legacy = conversations.filter(({ messages }) => Array.isArray(messages));
      this.#index = readEntries({
        ...Object.fromEntries(this.#legacy.map((each) => [each.id, buildMeta(each)])),
        ...state.conversationIndex,
      });
    } catch {}
    return { index: this.#index, legacyConversations: this.#legacy };
  }

  save(index: ListedConversations): void {
    this.#index = index;
    const conversationIndex = this.#excerptOf(index);
    const value =
      this.#legacy.length === 0
        ? { state: { conversationIndex }, version: VERSION }
        : {
            state: {
              conversationIndex,
              conversations: Object.fromEntries(this.#legacy.map((each) => [each.id, each])),
            },
            version: LAST_LEGACY_VERSION,
          };
    this.#storage.setItem(STORAGE_KEY, JSON.stringify(value));
  }

  #excerptOf(index: ListedConversations): ConversationIndex["entries"] {
    const entries = [...index.values()];
    const times = new Float64Array(entries.map(({ updatedAt }) => updatedAt)).sort();
    const oldest = times.at(-MAX_ENTRIES) ?? 0;
    const kept = entries.filter(
      ({ id, pinned, updatedAt }) => pinned || updatedAt >= oldest || this.#unsent.has(id),
    );
    return Object.fromEntries(kept.map((entry) => [entry.id, entry]));
  }

  /** Drops conversations that an old version stored here: the host has them now, or the user has deleted them. */
  forget(ids: string[]): void {
    const kept = this.#legacy.filter(({ id }) => !ids.includes(id));
    if (kept.length === this.#legacy.length) return;
    this.#legacy = kept;
    this.save(this.#index);
  }
}

/** Reads stored entries. Old ones may hold execution modes that are no longer written; these are converted. */
export function readEntries(entries: ConversationIndex["entries"]): ListedConversations {
  return new Map(
    Object.entries(entries).map(([id, entry]) => [
      id,
      entry.executionMode
        ? { ...entry, executionMode: normalizeConversationExecutionMode(entry.executionMode) }
        : entry,
    ]),
  );
}
