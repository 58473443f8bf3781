import { access, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import type { ConversationIndex, ConversationIndexEntry } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { JsonDocumentStore } from "../../storage/JsonDocumentStore.ts";
import { type ConversationFolders, isConversationId } from "../ConversationFolders.ts";

const BACKUP_LIFE_MS = 7 * 24 * 60 * 60 * 1000;

/** The list of all conversations, which the page owns and the host keeps. */
export class ConversationIndexService {
  readonly #folders: ConversationFolders;
  readonly #now: () => number;
  readonly #documents = new JsonDocumentStore();
  /** By conversation id, read once after every change: one request can ask for hundreds of them. */
  #workspacePaths: Promise<Map<string, string>> | undefined;

  constructor(folders: ConversationFolders, now: () => number = Date.now) {
    this.#folders = folders;
    this.#now = now;
  }

  async list(): Promise<ConversationIndex> {
    const document = await this.#read();
    const index = normalizeIndex(document);
    // Without `entries` there was no sound file; such a copy would push out a good one.
    if (isRecord(document.entries)) void this.#backUp(index).catch(() => {});
    return index;
  }

  async replace(entries: Record<string, unknown>): Promise<ConversationIndex> {
    const index = normalizeIndex({ entries });
    await this.#documents.write(this.#folders.index, index).finally(() => this.#forgetWorkspaces());
    return index;
  }

  async remove(conversationId: string): Promise<void> {
    await this.#documents
      .update<Record<string, unknown>, void>(this.#folders.index, {}, ({ entries }) => {
        if (isRecord(entries)) delete entries[conversationId];
      })
      .finally(() => this.#forgetWorkspaces());
  }

  async workspacePathOf(conversationId: string): Promise<string | null> {
    return (await this.workspacePaths()).get(conversationId) ?? null;
  }

  workspacePaths(): Promise<Map<string, string>> {
    this.#workspacePaths ??= this.#readWorkspacePaths();
    return this.#workspacePaths;
  }

  async #readWorkspacePaths(): Promise<Map<string, string>> {
    try {
      const { entries } = normalizeIndex(await this.#read());
      const paths = Object.entries(entries).map(([id, entry]) => [id, entry.workspacePath] as const);
      return new Map(paths.filter((path): path is [string, string] => isFilledText(path[1])));
    } catch (error) {
      this.#forgetWorkspaces();
      throw error;
    }
  }

  #forgetWorkspaces(): void {
    this.#workspacePaths = undefined;
  }

  #read(): Promise<Record<string, unknown>> {
    return this.#documents.read<Record<string, unknown>>(this.#folders.index, {});
  }

  /** Keeps the day's first index, and each for a week. */
  async #backUp(index: ConversationIndex): Promise<void> {
    const folder = this.#folders.indexBackups;
    const today = join(folder, `index.${new Date(this.#now()).toISOString().slice(0, 10)}.json`);
    const isKept = await access(today).then(
      () => true,
      () => false,
    );
    if (!isKept) await replaceFile(today, JSON.stringify(index, null, 2));
    for (const name of await readdir(folder)) {
      const [, date] = /^index\.(\d{4}-\d{2}-\d{2})\.json$/.exec(name) ?? [];
      if (date !== undefined && this.#now() - Date.parse(date) > BACKUP_LIFE_MS) await rm(join(folder, name));
    }
  }
}

function normalizeIndex({ entries }: Record<string, unknown>): ConversationIndex {
  const kept = Object.entries(recordOf(entries)).filter(
    (entry): entry is [string, ConversationIndexEntry & Record<string, unknown>] =>
      isConversationId(entry[0]) && isRecord(entry[1]),
  );
  return { version: 1, entries: Object.fromEntries(kept) };
}

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}
