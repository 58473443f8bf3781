import { MAIL_SYNC_PAGE_SIZE, type MailAccountView } from "../../shared/mail.ts";
import { Signal } from "../../shared/Signal.ts";
import { type MailProvider, mailProvider } from "./mailProvider.ts";

/** Used in place of an account's id to mean all accounts. */
export const ALL_ACCOUNTS = "all";

type Gateway = Pick<MailProvider, "connect" | "listMessages">;

/** Has the host ask the servers for the newest mails of the inboxes. Then the list reads the host's cache again. */
export class MailSyncCoordinator {
  /** By account, why its last refresh failed. The list cannot tell, because its mails still come from the cache. */
  readonly failures = new Map<string, unknown>();
  readonly #gateway: Gateway;
  readonly #accountSyncs = new Map<string, Promise<void>>();
  readonly #finished = new Signal();
  #allAccountsSync: Promise<void> | undefined;
  #revision = 0;

  constructor(gateway: Gateway) {
    this.#gateway = gateway;
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#finished.on(listener);

  /** A number that goes up after each refresh, whether that succeeded or failed. */
  readonly getSnapshot = (): number => this.#revision;

  /** Refreshes all accounts. Never rejects: `failures` has the errors of the accounts, and any other is logged. */
  refreshAll(): Promise<void> {
    this.#allAccountsSync ??= this.#refreshAccounts(() => true)
      .catch((error) => console.warn("[MailSync] Background synchronization failed:", error))
      .finally(() => {
        this.#allAccountsSync = undefined;
      });
    return this.#allAccountsSync;
  }

  /** Refreshes one account, or all. Like `refreshAll`, it never rejects. */
  refreshAccount(accountId: string): Promise<void> {
    if (accountId === ALL_ACCOUNTS) return this.refreshAll();
    return this.#refreshAccounts(({ id }) => id === accountId).catch((error) =>
      console.warn(`[MailSync] Account synchronization failed (${accountId}):`, error),
    );
  }

  async #refreshAccounts(isMeant: (account: MailAccountView) => boolean): Promise<void> {
    const accounts = await this.#gateway.connect();
    const batch = accounts.filter((account) => account.enabled && account.imap.enabled && isMeant(account));
    if (batch.length === 0) return;
    await Promise.all(batch.map((account) => this.#refreshAccountView(account)));
    this.#revision++;
    this.#finished.emit();
  }

  #refreshAccountView({ id, imap }: MailAccountView): Promise<void> {
    const page = { accountId: id, mailbox: imap.defaultMailbox, limit: MAIL_SYNC_PAGE_SIZE, offset: 0 };
    const sync =
      this.#accountSyncs.get(id) ??
      this.#gateway
        .listMessages(page, true)
        .then(
          () => void this.failures.delete(id),
          (error) => void this.failures.set(id, error),
        )
        .finally(() => this.#accountSyncs.delete(id));
    this.#accountSyncs.set(id, sync);
    return sync;
  }
}

export const mailSyncCoordinator = new MailSyncCoordinator(mailProvider);
