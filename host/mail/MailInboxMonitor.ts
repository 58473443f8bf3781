import { firstName, MAIL_SYNC_PAGE_SIZE, type MailAccountView, NO_SUBJECT } from "../../shared/mail.ts";
import type { MailService } from "./MailService.ts";

const POLL_INTERVAL_MS = 180_000;

export interface MailNotifications {
  send(notice: { title: string; body: string; onlyWhenMinimized: true }): unknown;
}

/** Looks into every inbox now and then, and tells of new mail while the window is out of sight. */
export class MailInboxMonitor {
  readonly #service: MailService;
  readonly #notifications: MailNotifications;
  /** By account: the UIDs that were unread at its last successful check. */
  readonly #knownUnread = new Map<string, Set<number>>();
  #timer: NodeJS.Timeout | undefined;
  #polling = false;

  constructor(service: MailService, notifications: MailNotifications) {
    this.#service = service;
    this.#notifications = notifications;
  }

  start(): void {
    if (this.#timer) return;
    this.#timer = setInterval(() => void this.poll(), POLL_INTERVAL_MS).unref();
    void this.poll();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Never fails: the next poll tries again. */
  async poll(): Promise<void> {
    if (this.#polling) return;
    this.#polling = true;
    try {
      const usable = this.#service
        .listAccounts()
        .filter(({ enabled, hasCredential, imap }) => enabled && hasCredential && imap.enabled);
      await Promise.allSettled(usable.map((account) => this.#check(account)));
    } catch {
      // The file of the accounts cannot be read; the Mail page says so.
    } finally {
      this.#polling = false;
    }
  }

  async #check({ id, name, email }: MailAccountView): Promise<void> {
    const { items } = await this.#service.searchCached({ accountId: id, limit: MAIL_SYNC_PAGE_SIZE }, true);
    const unread = items.filter((message) => message.unread);
    const known = this.#knownUnread.get(id);
    this.#knownUnread.set(id, new Set(unread.map(({ uid }) => uid)));
    const arrived = known ? unread.filter(({ uid }) => !known.has(uid)) : [];
    const [latest] = arrived;
    if (!latest) return;
    this.#notifications.send({
      title:
        arrived.length === 1
          ? `收到来自 ${firstName(latest.from) || "新邮件"} 的新邮件`
          : `${name || email} 收到 ${arrived.length} 封新邮件`,
      body: latest.subject === NO_SUBJECT ? "点击 TavoAgent 查看邮件" : latest.subject,
      onlyWhenMinimized: true,
    });
  }
}
