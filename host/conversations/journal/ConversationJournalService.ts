import { rm } from "node:fs/promises";
import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type {
  ChatMessage,
  ConversationContextState,
  ConversationJournalEvent,
  MessagePage,
} from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import { JsonDocumentStore } from "../../storage/JsonDocumentStore.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";
import type { ProjectRegistryRepository } from "../projects/ProjectRegistryRepository.ts";
import type { ConversationIndexService } from "./ConversationIndexService.ts";
import { type CommitResult, ConversationJournal } from "./ConversationJournal.ts";
import type { RefusedEventError } from "./journalEvents.ts";
import { readJournal, readJournalBytes } from "./readJournal.ts";
import type { ScratchWorkspaceReclaimer } from "./ScratchWorkspaceReclaimer.ts";

export interface JournalServices {
  folders: ConversationFolders;
  index: ConversationIndexService;
  projects: ProjectRegistryRepository;
  workspaces: ScratchWorkspaceReclaimer;
  /** While a conversation has a run, its journal stays in memory and is only compacted when it has grown very large. */
  isConversationRunning: (conversationId: string) => boolean;
  /** Ends whatever still works in the folder of a conversation that is about to be deleted. */
  endConversation?: (conversationId: string) => Promise<void>;
}

export interface JournalLimits {
  compactAfterEvents: number;
  compactAfterBytes: number;
  /**
   * Limit for a conversation with a run. While an answer grows, each step stores the whole message again: without a
   * limit, the file could grow by gigabytes in an hour.
   */
  compactRunningAfterBytes: number;
  maxCachedConversations: number;
  maxCachedBytes: number;
}

const defaultLimits: JournalLimits = {
  compactAfterEvents: 512,
  compactAfterBytes: 8 * 1024 * 1024,
  compactRunningAfterBytes: 64 * 1024 * 1024,
  maxCachedConversations: 16,
  maxCachedBytes: 64 * 1024 * 1024,
};

interface GatheredCommits {
  commits: ConversationJournalEvent[][];
  /** One result for each commit, in the same order. Rejects for all commits if the write has failed. */
  results: ReturnType<ConversationJournal["commitAll"]>;
}

/**
 * Keeps the messages of all conversations. Operations on the same conversation run one after another, in the order of
 * the calls.
 */
export class ConversationJournalService {
  readonly #services: JournalServices;
  readonly #limits: JournalLimits;
  readonly #queues = new KeyedQueues();
  readonly #contexts = new JsonDocumentStore();
  /** The journals in memory, the least recently used first. */
  readonly #journals = new Map<string, ConversationJournal>();

  /**
   * Commits that still wait to be written, by conversation. Further commits join them, until another operation is
   * called for the same conversation.
   */
  readonly #gathered = new Map<string, GatheredCommits>();

  constructor(services: JournalServices, limits: Partial<JournalLimits> = {}) {
    this.#services = services;
    this.#limits = { ...defaultLimits, ...limits };
  }

  /** Commits that come while another one is being written wait, and then go to the disk together. */
  async commit(conversationId: string, events: ConversationJournalEvent[]): Promise<CommitResult> {
    this.#services.folders.of(conversationId);
    if (events.length > MOST_IN_REQUEST.events) {
      throw new Error(`A conversation commit accepts at most ${MOST_IN_REQUEST.events} events`);
    }
    const { commits, results } = this.#gathered.get(conversationId) ?? this.#gather(conversationId);
    const place = commits.push(events) - 1;
    const result = (await results)[place] as CommitResult | RefusedEventError;
    if (result instanceof Error) throw result;
    return result;
  }

  #gather(conversationId: string): GatheredCommits {
    const commits: ConversationJournalEvent[][] = [];
    const results = this.#withLock(conversationId, async () => {
      // From here on, no further commit may join this list: it would be lost. Ensure that first, before anything can
      // fail.
      if (this.#gathered.get(conversationId) === gathered) this.#gathered.delete(conversationId);
      this.#services.folders.deleted.delete(conversationId);
      const journal = await this.#journal(conversationId);
      const { revision } = journal;
      const stored = await journal.commitAll(commits);
      if (journal.revision > revision) await this.#maintain(conversationId, journal);
      return stored;
    });
    const gathered = { commits, results };
    this.#gathered.set(conversationId, gathered);
    return gathered;
  }

  load(conversationId: string): Promise<{ messages: ChatMessage[]; revision: number }> {
    return this.#withLock(conversationId, async () => {
      const journal = await this.#journal(conversationId);
      await this.#maintain(conversationId, journal);
      return { messages: journal.messages.snapshot(), revision: journal.revision };
    });
  }

  page(conversationId: string, beforeOffset?: number, maxTurns?: number): Promise<MessagePage> {
    return this.#withLock(conversationId, async () => {
      const journal = await this.#journal(conversationId);
      const contextState = await this.readContext(conversationId);
      await this.#maintain(conversationId, journal);
      const { revision, unreadableLines } = journal;
      return { ...journal.messages.page(beforeOffset, maxTurns), revision, unreadableLines, contextState };
    });
  }

  /**
   * For a search through many conversations: it loads none into the cache. If `isOfInterest` rejects the stored bytes,
   * they are not parsed and the result is empty. Callers must not change the messages.
   */
  skim(conversationId: string, isOfInterest: (stored: Buffer) => boolean): Promise<readonly ChatMessage[]> {
    return this.#withLock(conversationId, async () => {
      const loaded = this.#journals.get(conversationId);
      if (loaded) return [...loaded.messages.all];
      const folder = this.#services.folders.of(conversationId);
      return isOfInterest(await readJournalBytes(folder)) ? (await readJournal(folder)).messages.all : [];
    });
  }

  async readContext(conversationId: string): Promise<MessagePage["contextState"]> {
    const context = await this.#contexts.read<unknown>(this.#services.folders.context(conversationId), null);
    return isRecord(context) ? context : null;
  }

  writeContext(conversationId: string, context: ConversationContextState): Promise<ConversationContextState> {
    return this.#withLock(conversationId, async () => {
      if (!isRecord(context)) throw new Error("Invalid conversation context");
      const { folders } = this.#services;
      await folders.write(conversationId, () =>
        this.#contexts.write(folders.context(conversationId), context),
      );
      return context;
    });
  }

  /**
   * Deletes all files of the conversation. Its working folder goes too, if the program had made it for this
   * conversation and it is empty and not in use.
   */
  remove(conversationId: string, workspacePath = ""): Promise<void> {
    return this.#withLock(conversationId, async () => {
      const { folders, index } = this.#services;
      const workspace = workspacePath || (await index.workspacePathOf(conversationId));
      await this.#services.endConversation?.(conversationId);
      await this.#drop(conversationId);
      folders.deleted.add(conversationId);
      for (const folder of [folders.of(conversationId), folders.session(conversationId)]) {
        // Several tries: on Windows, a folder stays locked for a moment after the programs in it have been ended.
        await rm(folder, { recursive: true, force: true, maxRetries: 5 });
      }
      this.#contexts.invalidate(folders.context(conversationId));
      await index.remove(conversationId);
      // If this fails, only an empty folder is left, so the deletion still counts as done.
      if (workspace) await this.#reclaim(workspace).catch(() => {});
    });
  }

  /** To be called after a run: compacts the journal if that was put off during the run. */
  releaseIdle(conversationId: string): Promise<void> {
    return this.#withLock(conversationId, async () => {
      const journal = this.#journals.get(conversationId);
      if (journal) await this.#maintain(conversationId, journal);
    });
  }

  getCacheStats(): { conversations: number; estimatedBytes: number } {
    let estimatedBytes = 0;
    for (const journal of this.#journals.values()) estimatedBytes += journal.estimatedBytes;
    return { conversations: this.#journals.size, estimatedBytes };
  }

  /** Resolves when all operations called so far are done and the files are closed. */
  async close(): Promise<void> {
    await this.#queues.idle();
    await Promise.all([...this.#journals.keys()].map((id) => this.#drop(id)));
  }

  async #withLock<Result>(conversationId: string, operation: () => Promise<Result>): Promise<Result> {
    this.#services.folders.of(conversationId);
    // Commits called from now on must not join those that are already waiting: they would be written before this
    // operation, although it was called first.
    this.#gathered.delete(conversationId);
    try {
      return await this.#queues.run(conversationId, operation);
    } finally {
      this.#trimCache();
    }
  }

  /**
   * The journal of a conversation, loaded if needed. To be called only within `#withLock`, or two calls could load the
   * same journal twice.
   */
  async #journal(conversationId: string): Promise<ConversationJournal> {
    let journal = this.#journals.get(conversationId);
    if (!(await journal?.isCurrent())) {
      await journal?.close();
      journal = undefined;
    }
    journal ??= await ConversationJournal.load(this.#services.folders.of(conversationId));
    this.#journals.delete(conversationId);
    this.#journals.set(conversationId, journal);
    return journal;
  }

  async #maintain(conversationId: string, journal: ConversationJournal): Promise<void> {
    const { events, bytes } = journal.uncompacted;
    const isRunning = this.#services.isConversationRunning(conversationId);
    if (isRunning && bytes < this.#limits.compactRunningAfterBytes) return;
    if (events < this.#limits.compactAfterEvents && bytes < this.#limits.compactAfterBytes) return;
    try {
      await journal.compact();
    } catch (error) {
      log("conversation-journal", "Checkpoint deferred", messageOf(error));
    }
  }

  #trimCache(): void {
    const { maxCachedConversations, maxCachedBytes } = this.#limits;
    let { conversations, estimatedBytes } = this.getCacheStats();
    for (const [id, journal] of this.#journals) {
      if (conversations <= maxCachedConversations && estimatedBytes <= maxCachedBytes) return;
      if (this.#queues.isBusy(id) || this.#services.isConversationRunning(id)) continue;
      conversations--;
      estimatedBytes -= journal.estimatedBytes;
      void this.#drop(id).catch(() => {});
      this.#contexts.invalidate(this.#services.folders.context(id));
    }
  }

  async #drop(conversationId: string): Promise<void> {
    const journal = this.#journals.get(conversationId);
    this.#journals.delete(conversationId);
    await journal?.close();
  }

  async #reclaim(workspace: string): Promise<void> {
    const { index, projects, workspaces } = this.#services;
    const conversations = await index.workspacePaths();
    const inUse = [...conversations, ...(await projects.list()).map((project) => project.workspacePath)];
    await workspaces.reclaim(workspace, inUse);
  }
}
