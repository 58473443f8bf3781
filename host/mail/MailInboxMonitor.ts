import {
  firstName,
  INBOXES_CHECKED_EVENT,
  type InboxChecked,
  MAIL_SYNC_PAGE_SIZE,
  type MailAccountView,
  type MailMessageSummary,
  NO_SUBJECT,
} from "../../shared/mail.ts";
import { mainT } from "../system/mainT.ts";
import type { MailService } from "./MailService.ts";
import type { PublishEvent } from "./PublishEvent.ts";

const POLL_INTERVAL_MS = 180_000;
/** How long an account rests after its login was refused. Some servers lock it after several wrong passwords. */
const REFUSED_LOGIN_REST_MS = 15 * 60_000;

export interface MailNotifications {
  send(notice: { title: string; body: string; onlyWhenMinimized: true }): unknown;
}

/** Checks all inboxes every few minutes. While the window is minimized, it shows a notification for new mail. */
export class MailInboxMonitor {
  readonly #service: MailService;
  readonly #notifications: MailNotifications;
  readonly #publish: PublishEvent;
  /**
   * What the last successful check of each account found among the newest mails of its inbox: the UIDs of the unread
   * ones, the lowest UID of all, and the `uidValidity` to which these UIDs belong.
   */
  readonly #knownUnread = new Map<string, { uids: Set<number>; oldest: number; uidValidity?: number }>();
  #timer: NodeJS.Timeout | undefined;
  #polling = false;

  constructor(service: MailService, notifications: MailNotifications, publish: PublishEvent) {
    this.#service = service;
    this.#notifications = notifications;
    this.#publish = publish;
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

  /** Never rejects, since the next poll tries again anyway. */
  async poll(): Promise<void> {
    if (this.#polling) return;
    this.#polling = true;
    try {
      const { accounts } = this.#service;
      const usable = accounts
        .listAccounts()
        .filter(({ enabled, hasCredential, imap }) => enabled && hasCredential && imap.enabled)
        .filter(({ id }) => !accounts.wasLoginRefused(id, REFUSED_LOGIN_REST_MS));
      await Promise.allSettled(usable.map((account) => this.#check(account)));
    } catch {
      // The file with the accounts cannot be read. The Mail page shows that error.
    } finally {
      this.#polling = false;
    }
  }

  async #check({ id, name, email }: MailAccountView): Promise<void> {
    const inbox = { accountId: id, limit: MAIL_SYNC_PAGE_SIZE };
    const { items } = await this.#service.reader.searchCached(inbox, true);
    this.#publish(INBOXES_CHECKED_EVENT, { accountId: id } satisfies InboxChecked);
    const unread = items.filter((message) => message.unread);
    const known = this.#knownUnread.get(id);
    const uids = new Set(unread.map(({ uid }) => uid));
    this.#knownUnread.set(id, { uids, oldest: items.at(-1)?.uid ?? 0, uidValidity: items[0]?.uidValidity });
    // An unknown UID alone doesn't mean new mail. Old mails move up into the list when newer ones are deleted, and all
    // get new UIDs when the server renumbers the folder.
    const isNew = ({ uid, uidValidity }: MailMessageSummary) =>
      known &&
      (known.uidValidity ?? uidValidity) === uidValidity &&
      uid >= known.oldest &&
      !known.uids.has(uid);
    const arrived = unread.filter(isNew);
    const [latest] = arrived;
    if (!latest) return;
    const { newMailFrom, newMailCount, newMailSender, newMailBody } = mainT();
    const title =
      arrived.length === 1
        ? newMailFrom.replace("{sender}", () => firstName(latest.from) || newMailSender)
        : newMailCount.replace("{count}", String(arrived.length)).replace("{account}", () => name || email);
    this.#notifications.send({
      title,
      body: latest.subject === NO_SUBJECT ? newMailBody : latest.subject,
      onlyWhenMinimized: true,
    });
  }
}
