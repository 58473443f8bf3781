import type { EveryMember } from "../../shared/EveryMember.ts";
import type { MailListResult, MailMessageSummary, MailSearchInput } from "../../shared/mail.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { keyPrefix, type MailListCache } from "./MailListCache.ts";

/** The lists of mails that the pages show. They come from the cache if possible, so that they appear at once. */
export class MailLists {
  readonly #imap: ImapMailGateway;
  readonly #cache: MailListCache;
  /** The running requests to the server, by cache key. Callers that want the same list share one request. */
  readonly #refreshing = new Map<string, Promise<MailMessageSummary[]>>();

  constructor(imap: ImapMailGateway, cache: MailListCache) {
    this.#imap = imap;
    this.#cache = cache;
  }

  /** Waits for the server only if `force` is set or the cache has no list. */
  async read(
    login: MailLogin,
    mailbox: string,
    input: MailSearchInput,
    force: boolean,
  ): Promise<MailListResult> {
    // Further pages are not cached. They count from the newest mail, so an old page would miss the mails that have
    // moved down since.
    if (input.offset) return { items: (await this.#imap.search(login, input)).items, stale: false };
    const key = cacheKey(login.account.id, mailbox, input);
    const cached = force ? undefined : this.#cache.get(key);
    if (!cached) return { items: await this.#refresh(key, login, input), stale: false };
    if (!cached.fresh) this.#refresh(key, login, input).catch(() => {});
    return { items: cached.items, stale: !cached.fresh };
  }

  /**
   * Drops the cached lists of a folder or account that has changed. Lists that are being fetched may still show the old
   * state, so they don't get into the cache.
   */
  forget(accountId: string, mailbox?: string): void {
    this.#cache.invalidate(accountId, mailbox);
    const prefix = keyPrefix(accountId, mailbox);
    for (const key of this.#refreshing.keys()) if (key.startsWith(prefix)) this.#refreshing.delete(key);
  }

  close(): void {
    this.#cache.flush();
  }

  #refresh(key: string, login: MailLogin, input: MailSearchInput): Promise<MailMessageSummary[]> {
    const underWay = this.#refreshing.get(key);
    if (underWay) return underWay;
    const isCurrent = () => this.#refreshing.get(key) === refresh;
    const refresh: Promise<MailMessageSummary[]> = this.#imap
      .search(login, input)
      .then(({ items }) => {
        if (isCurrent()) this.#cache.set(key, items);
        return items;
      })
      .finally(() => isCurrent() && this.#refreshing.delete(key));
    this.#refreshing.set(key, refresh);
    return refresh;
  }
}

type Filters = Omit<MailSearchInput, "accountId" | "mailbox" | "unseen" | "seen"> & { readState: string };

function cacheKey(accountId: string, mailbox: string, input: MailSearchInput): string {
  // If a filter were missing here, a search would show the cached mails of another search.
  const filters: EveryMember<Filters> = {
    text: input.text,
    readState: [input.unseen && "unseen", input.seen && "seen"].filter(Boolean).join("+") || "all",
    limit: input.limit,
    offset: input.offset,
    from: input.from,
    to: input.to,
    subject: input.subject,
    since: input.since,
    before: input.before,
  };
  const values = Object.values(filters).map((value) => value || "");
  return keyPrefix(accountId, mailbox) + values.join(":");
}
