import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { MailMessageSummary } from "../../shared/mail.ts";
import { SynchronousAtomicJsonFileWriter } from "../storage/jsonFileWriters.ts";

const FRESH_TTL_MS = 30_000;
const STALE_MAX_AGE_MS = 6 * 3_600_000;
const PERSIST_DELAY_MS = 3000;

interface Entry {
  fetchedAt: number;
  items: MailMessageSummary[];
}

/** How every cache key of an account, or of one of its mailboxes, begins. */
export function keyPrefix(accountId: string, mailbox?: string): string {
  return mailbox ? `${accountId}:${mailbox}:` : `${accountId}:`;
}

/** Keeps the last answer to each request for a list, also on disk, so that lists appear at once even after a start. */
export class MailListCache {
  readonly #entries: Map<string, Entry>;
  readonly #file: SynchronousAtomicJsonFileWriter;
  #saveTimer: NodeJS.Timeout | undefined;

  constructor(dataDirectory: string) {
    const path = join(dataDirectory, "mail-list-cache.json");
    this.#file = new SynchronousAtomicJsonFileWriter(path, { indentation: 0 });
    this.#entries = new Map(recentEntries(path));
  }

  get(key: string): (Entry & { fresh: boolean }) | undefined {
    const entry = this.#entries.get(key);
    return entry && { ...entry, fresh: Date.now() - entry.fetchedAt < FRESH_TTL_MS };
  }

  set(key: string, items: MailMessageSummary[]): void {
    this.#entries.set(key, { fetchedAt: Date.now(), items });
    this.#scheduleSave();
  }

  invalidate(accountId: string, mailbox?: string): void {
    const prefix = keyPrefix(accountId, mailbox);
    for (const key of this.#entries.keys()) if (key.startsWith(prefix)) this.#entries.delete(key);
    this.#scheduleSave();
  }

  /** Writes the file now if a change still waits to be written. */
  flush(): void {
    if (!this.#saveTimer) return;
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    try {
      this.#file.write({ version: 1, entries: Object.fromEntries(this.#entries) });
    } catch {
      // If the cache can't be written, nothing is lost, because the server has all mails. The next change tries again.
    }
  }

  #scheduleSave(): void {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => this.flush(), PERSIST_DELAY_MS).unref();
  }
}

function recentEntries(path: string): [string, Entry][] {
  try {
    const entries: Record<string, Entry> = JSON.parse(readFileSync(path, "utf8")).entries;
    return Object.entries(entries).filter(
      ([, entry]) => Date.now() - entry?.fetchedAt < STALE_MAX_AGE_MS && Array.isArray(entry.items),
    );
  } catch {
    return [];
  }
}
