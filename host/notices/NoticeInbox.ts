import type { NoticeInboxEntry } from "../../shared/api/notices.ts";
import type { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";

/** Notices that came at a bad moment and wait until the page asks for them. */
export class NoticeInbox {
  readonly #documents: JsonDocumentStore;
  readonly #path: string;

  constructor(documents: JsonDocumentStore, path: string) {
    this.#documents = documents;
    this.#path = path;
  }

  async insert(entry: NoticeInboxEntry): Promise<void> {
    await this.#change((entries) => [...entries.filter(({ expires_at }) => expires_at >= Date.now()), entry]);
  }

  async pending(now: number): Promise<NoticeInboxEntry[]> {
    const entries = await this.#documents.read<NoticeInboxEntry[]>(this.#path, []);
    return entries.filter(({ expires_at }) => expires_at >= now);
  }

  async markDelivered(noticeId: unknown): Promise<void> {
    await this.#change((entries) => entries.filter(({ notice_id }) => notice_id !== noticeId));
  }

  async #change(next: (entries: NoticeInboxEntry[]) => NoticeInboxEntry[]): Promise<void> {
    await this.#documents.update(this.#path, [] as NoticeInboxEntry[], (entries) => {
      entries.splice(0, entries.length, ...next(entries));
    });
  }
}
