import type { NoticeAuditEntry } from "../../shared/api/notices.ts";
import type { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";

const MAX_ENTRIES = 1000;

/** A filter as the page sends it. A member that is missing, empty or 0 filters nothing. */
export interface AuditFilter {
  since?: unknown;
  until?: unknown;
  noticeType?: unknown;
  limit?: unknown;
}

/** What became of the latest notices, in the order in which the page reported them. */
export class NoticeAuditLog {
  readonly #documents: JsonDocumentStore;
  readonly #path: string;

  constructor(documents: JsonDocumentStore, path: string) {
    this.#documents = documents;
    this.#path = path;
  }

  async append(entry: NoticeAuditEntry): Promise<void> {
    await this.#documents.update(this.#path, [] as NoticeAuditEntry[], (entries) => {
      entries.push(entry);
      entries.splice(0, entries.length - MAX_ENTRIES);
    });
  }

  /** The entries that fit the filter, the newest first. */
  async query({ limit, ...filter }: AuditFilter): Promise<NoticeAuditEntry[]> {
    const entries = (await this.#select(filter)).toSorted((a, b) => b.timestamp - a.timestamp);
    return limit ? entries.slice(0, Number(limit)) : entries;
  }

  /** How often each decision was taken, in the order in which they first occur. */
  async countDecisions({ since, until }: AuditFilter): Promise<[decision: string, count: number][]> {
    const counts = new Map<string, number>();
    for (const { decision } of await this.#select({ since, until })) {
      counts.set(decision, (counts.get(decision) ?? 0) + 1);
    }
    return [...counts];
  }

  async #select({ since, until, noticeType }: AuditFilter): Promise<NoticeAuditEntry[]> {
    const entries = await this.#documents.read<NoticeAuditEntry[]>(this.#path, []);
    return entries.filter(
      ({ timestamp, type }) =>
        !(since && timestamp < Number(since)) &&
        !(until && timestamp > Number(until)) &&
        !(noticeType && type !== noticeType),
    );
  }
}
