import { existsSync } from "node:fs";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import type { ConversationIndex, ConversationIndexEntry } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { log } from "../../log.ts";
import { DatedCopies } from "../../storage/DatedCopies.ts";
import { keepDamagedFile, readJsonFile } from "../../storage/jsonFiles.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { type ConversationFolders, isConversationId } from "../ConversationFolders.ts";

type Entries = Map<string, ConversationIndexEntry>;

/** The list of all conversations, kept in one file. Pages send only the entries that they change. */
export class ConversationIndexService {
  readonly #folders: ConversationFolders;
  readonly #copies: DatedCopies;
  readonly #writes = new SerialQueue();
  #entries: Promise<Entries> | undefined;
  /** The file with the list of conversations is damaged. A copy of it must be kept before it is written over. */
  #isDamaged = false;
  #hasUnsaved = false;

  constructor(folders: ConversationFolders, now: () => number = Date.now) {
    this.#folders = folders;
    this.#copies = new DatedCopies(folders.indexBackups, "index", now);
  }

  /** Callers must not change the result: its entries are the service's own, not copies. */
  async list(): Promise<ConversationIndex> {
    const index = indexOf(await this.#load());
    // An empty list gets no backup: it would be the newest one, and be restored instead of a good older one.
    if (Object.keys(index.entries).length > 0) {
      void this.#copies.keep(() => JSON.stringify(index, null, 2)).catch(() => {});
    }
    return index;
  }

  /** Stores new and changed entries, deletes the `removed` ones and leaves all others as they are. */
  merge(entries: Record<string, unknown>, removed: string[] = []): Promise<void> {
    return this.#change((all) => {
      for (const [id, entry] of soundEntries(entries)) all.set(id, entry);
      for (const id of removed) all.delete(id);
    });
  }

  async replace(entries: Record<string, unknown>): Promise<ConversationIndex> {
    const sound = soundEntries(entries);
    await this.#change((all) => {
      all.clear();
      for (const [id, entry] of sound) all.set(id, entry);
    });
    return indexOf(new Map(sound));
  }

  remove(conversationId: string): Promise<void> {
    return this.#change((all) => all.delete(conversationId));
  }

  async workspacePathOf(conversationId: string): Promise<string | null> {
    return workspaceOf((await this.#load()).get(conversationId)) ?? null;
  }

  /** The workspaces of all conversations. */
  async workspacePaths(): Promise<string[]> {
    return [...(await this.#load()).values()].flatMap((entry) => workspaceOf(entry) ?? []);
  }

  /** Applies `change` and saves the list. `change` returns false if there was nothing to change. */
  async #change(change: (entries: Entries) => unknown): Promise<void> {
    const entries = await this.#load();
    if (change(entries) !== false) this.#hasUnsaved = true;
    await this.#writes.run(() => this.#save(entries));
  }

  /**
   * Writes the whole list. Changes made during an earlier write are all saved by the next one, so further waiting calls
   * have nothing to do.
   */
  async #save(entries: Entries): Promise<void> {
    if (!this.#hasUnsaved) return;
    this.#hasUnsaved = false;
    try {
      const text = JSON.stringify(indexOf(entries), null, 2);
      if (this.#isDamaged) await keepDamagedFile(this.#folders.index);
      this.#isDamaged = false;
      await replaceFile(this.#folders.index, text);
    } catch (error) {
      this.#hasUnsaved = true;
      throw error;
    }
  }

  #load(): Promise<Entries> {
    this.#entries ??= this.#read().catch((error) => {
      this.#entries = undefined;
      throw error;
    });
    return this.#entries;
  }

  async #read(): Promise<Entries> {
    const document = await readJsonFile(this.#folders.index).catch((error) => {
      if (!(error instanceof SyntaxError)) throw error;
      return null;
    });
    const entries = entriesOf(document);
    if (entries) return entries;
    this.#isDamaged = document !== undefined;
    return this.#newestBackup();
  }

  #newestBackup(): Entries {
    const copy = this.#copies.newest(entriesOf);
    if (copy) {
      log("conversation-index", `The list of conversations is damaged or gone; ${copy.name} takes its place`);
      return this.#withoutDeleted(copy.content);
    }
    if (this.#isDamaged)
      log("conversation-index", "The list of conversations is damaged, and there is no backup");
    return new Map();
  }

  /**
   * Leaves out conversations that were deleted after the backup was made: by the backup they have messages, but their
   * folder is gone.
   */
  #withoutDeleted(entries: Entries): Entries {
    const isThere = (id: string) => existsSync(this.#folders.of(id));
    return new Map([...entries].filter(([id, { messageCount }]) => !messageCount || isThere(id)));
  }
}

function indexOf(entries: Entries): ConversationIndex {
  return { version: 1, entries: Object.fromEntries(entries) };
}

/** The entries of an index file's content; undefined if the content is not an index. */
function entriesOf(document: unknown): Entries | undefined {
  return isRecord(document) && isRecord(document.entries)
    ? new Map(soundEntries(document.entries))
    : undefined;
}

function soundEntries(entries: Record<string, unknown>): [string, ConversationIndexEntry][] {
  return Object.entries(entries).filter(
    (entry): entry is [string, ConversationIndexEntry & Record<string, unknown>] =>
      isConversationId(entry[0]) && isRecord(entry[1]),
  );
}

function workspaceOf(entry: { workspacePath?: unknown } | undefined): string | undefined {
  const path = entry?.workspacePath;
  return typeof path === "string" && path.trim() !== "" ? path : undefined;
}
