import { resolve } from "node:path";
import type { MailListResult, MailMessage, MailSearchInput } from "../../shared/mail.ts";
import type { MailAccounts, MailFolder } from "./accounts/MailAccounts.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import { type FoundMails, type ImapMailGateway, isUid, type NumberedFolder } from "./imap/ImapMailGateway.ts";
import type { MailLists } from "./MailLists.ts";

/** Reads and changes the mails in the user's mailboxes. */
export class MailReader {
  readonly #accounts: MailAccounts;
  readonly #imap: ImapMailGateway;
  readonly #lists: MailLists;

  constructor(accounts: MailAccounts, imap: ImapMailGateway, lists: MailLists) {
    this.#accounts = accounts;
    this.#imap = imap;
    this.#lists = lists;
  }

  async listMailboxes(accountId?: string): Promise<string[]> {
    return this.#imap.listMailboxes(this.#accounts.openFolder({ accountId }).login);
  }

  async sentMailbox(accountId?: string): Promise<string | null> {
    return (await this.#imap.sentMailbox(this.#accounts.openFolder({ accountId }).login)) ?? null;
  }

  /** Always asks the server, never the cache. */
  async search(input: MailSearchInput): Promise<FoundMails> {
    return this.#imap.search(this.#accounts.openFolder(input).login, input);
  }

  async searchCached(input: MailSearchInput, force = false): Promise<MailListResult> {
    const { login, mailbox } = this.#accounts.openFolder(input);
    return this.#lists.read(login, mailbox, input, force);
  }

  async getMessage(folder: MailFolder, uid: number): Promise<MailMessage> {
    const { login, ...numbered } = this.#accounts.openFolder(folder);
    return this.#imap.get(login, numbered, uid);
  }

  mark(folder: MailFolder, uids: number[], read: boolean): Promise<void> {
    return this.#changeMessages(folder, uids, (login, numbered) =>
      this.#imap.mark(login, numbered, uids, read),
    );
  }

  moveMessages(folder: MailFolder, uids: number[], target: string): Promise<void> {
    return this.#changeMessages(folder, uids, async (login, numbered) => {
      await this.#imap.move(login, numbered, uids, target);
      this.#lists.forget(login.account.id, target);
    });
  }

  deleteMessages(folder: MailFolder, uids: number[]): Promise<void> {
    return this.#changeMessages(folder, uids, (login, numbered) => this.#imap.delete(login, numbered, uids));
  }

  async downloadAttachments(
    folder: MailFolder,
    uid: number,
    target: string,
    filename?: string,
  ): Promise<string[]> {
    const { login, ...numbered } = this.#accounts.openFolder(folder);
    return this.#imap.downloadAttachments(login, numbered, uid, resolve(target), filename);
  }

  async #changeMessages(
    folder: MailFolder,
    uids: number[],
    change: (login: MailLogin, numbered: NumberedFolder) => Promise<void>,
  ): Promise<void> {
    if (uids.length === 0 || !uids.every(isUid)) throw new Error("必须提供有效的邮件 UID");
    const { login, ...numbered } = this.#accounts.openFolder(folder);
    await change(login, numbered);
    this.#lists.forget(login.account.id, numbered.mailbox);
  }
}
