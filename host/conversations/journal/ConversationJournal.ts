import { join } from "node:path";
import type { ConversationJournalEvent } from "../../../shared/conversation.ts";
import { log } from "../../log.ts";
import { keepDamagedFile } from "../../storage/jsonFiles.ts";
import type { ConversationMessageProjection } from "./ConversationMessageProjection.ts";
import { identityOf, JournalFile } from "./JournalFile.ts";
import { eventFault, RefusedEventError, type StoredJournalEvent } from "./journalEvents.ts";
import { JOURNAL_NAME, type JournalContents, readJournal } from "./readJournal.ts";

export interface CommitResult {
  revision: number;
  /** Number of events that were new. */
  accepted: number;
}

/**
 * One loaded conversation: its messages, and the file to which every change is written before it is applied. Calls of
 * its methods must not overlap.
 */
export class ConversationJournal {
  readonly #path: string;
  readonly #contents: JournalContents;
  readonly #file: JournalFile;
  #isDamageKept = false;

  private constructor(path: string, contents: JournalContents, identity: string | undefined) {
    this.#path = path;
    this.#contents = contents;
    this.#file = new JournalFile(path, contents.missingEnding, identity);
  }

  static async load(folder: string): Promise<ConversationJournal> {
    const path = join(folder, JOURNAL_NAME);
    // Taken before the file is read: if another program replaces the file during the reading, `isCurrent` notices it.
    const identity = identityOf(path);
    const contents = await readJournal(folder);
    if (contents.unreadableLines > 0) {
      log("conversation-journal", `${contents.unreadableLines} damaged lines in ${path}`);
    }
    return new ConversationJournal(path, contents, identity);
  }

  /**
   * False if another program has replaced the file, so that the journal must be loaded anew. A file that was deleted is
   * written again from memory.
   */
  async isCurrent(): Promise<boolean> {
    const { fate } = this.#file;
    if (fate === "gone") await this.compact();
    return fate !== "replaced";
  }

  get messages(): ConversationMessageProjection {
    return this.#contents.messages;
  }

  get revision(): number {
    return this.#contents.revision;
  }

  get unreadableLines(): number {
    return this.#contents.unreadableLines;
  }

  get estimatedBytes(): number {
    return this.#contents.estimatedBytes;
  }

  /** The number and size of the events that a compaction would fold into the snapshot. */
  get uncompacted(): { events: number; bytes: number } {
    return { events: this.#contents.journalEvents, bytes: this.#contents.journalBytes };
  }

  /**
   * Stores several commits with one write. If one event of a commit is invalid, that whole commit is refused; the
   * others are stored. Events that are stored already are skipped. Callers must not change the events afterwards: the
   * journal keeps the same objects.
   */
  async commitAll(commits: ConversationJournalEvent[][]): Promise<(CommitResult | RefusedEventError)[]> {
    const admitted = new Map<string, StoredJournalEvent>();
    const results = commits.map((events) => {
      const refusal = refusalOf(events);
      if (refusal) return refusal;
      const before = admitted.size;
      for (const event of events) this.#admit(event, admitted);
      return { revision: this.revision + admitted.size, accepted: admitted.size - before };
    });
    if (admitted.size > 0) await this.#store([...admitted.values()]);
    return results;
  }

  #admit(event: ConversationJournalEvent, admitted: Map<string, StoredJournalEvent>): void {
    if (this.#contents.eventIds.has(event.eventId) || admitted.has(event.eventId)) return;
    admitted.set(event.eventId, { ...event, version: 1, committedAt: Date.now() });
  }

  async #store(events: StoredJournalEvent[]): Promise<void> {
    const lines = events.map((event) => `${JSON.stringify(event)}\n`).join("");
    await this.#file.append(lines);
    for (const event of events) {
      this.#contents.messages.apply(event);
      this.#contents.eventIds.add(event.eventId);
    }
    const bytes = Buffer.byteLength(lines);
    this.#contents.revision += events.length;
    this.#contents.journalEvents += events.length;
    this.#contents.journalBytes += bytes;
    this.#contents.estimatedBytes += bytes;
  }

  /** Replaces the file's lines by a single one, a snapshot with all messages. */
  async compact(): Promise<void> {
    if (this.unreadableLines > 0 && !this.#isDamageKept) {
      await keepDamagedFile(this.#path);
      this.#isDamageKept = true;
    }
    const snapshot = `${JSON.stringify({
      version: 1,
      type: "conversation.snapshot",
      revision: this.revision,
      messages: this.messages.all,
      eventIds: [...this.#contents.eventIds],
    })}\n`;
    await this.#file.replace(snapshot);
    this.#contents.journalEvents = 0;
    this.#contents.journalBytes = 0;
    this.#contents.estimatedBytes = Buffer.byteLength(snapshot);
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function refusalOf(events: ConversationJournalEvent[]): RefusedEventError | undefined {
  for (const [index, event] of events.entries()) {
    const fault = eventFault(event);
    if (fault !== undefined) return new RefusedEventError(fault, index);
  }
  return undefined;
}
