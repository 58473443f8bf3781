import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { MailMigration } from "../../shared/api/mail.ts";
import { Failure, type FailureReport, reportOf } from "../../shared/failures/Failure.ts";
import { givenText } from "../../shared/looseValues.ts";
import type {
  MailAccount,
  MailAccountInput,
  MailAccountView,
  MailDeliveryRecord,
  MailListResult,
  MailMessage,
  MailMessageKey,
  MailMessageSummary,
  MailPreferences,
  MailProtocol,
  MailProtocolTest,
  MailSearchInput,
  MailSendInput,
  MailSendResult,
  MailTestResult,
} from "../../shared/mail.ts";
import type { Untrusted } from "../api/handle.ts";
import { AnsweredMails } from "./AnsweredMails.ts";
import type { JsonMailAccountRepository } from "./accounts/JsonMailAccountRepository.ts";
import type { LegacyMailConfigImporter } from "./accounts/LegacyMailConfigImporter.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { MailProviderProfileRegistry } from "./accounts/MailProviderProfileRegistry.ts";
import type { SecretMailCredentialRepository } from "./accounts/SecretMailCredentialRepository.ts";
import { explaining } from "./explaining.ts";
import { type ImapMailGateway, isUid, type NumberedFolder } from "./imap/ImapMailGateway.ts";
import type { CloudDelivery, MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import { keyPrefix, type MailListCache } from "./MailListCache.ts";
import type { NoteResult } from "./outbox/CompletedSends.ts";
import { SentCopies } from "./SentCopies.ts";
import { appendHtmlSignature, appendTextSignature } from "./signature/appendSignature.ts";
import type { JsonMailPreferencesRepository } from "./signature/JsonMailPreferencesRepository.ts";
import { composeMail } from "./smtp/composeMail.ts";
import type { SmtpMailGateway } from "./smtp/SmtpMailGateway.ts";

interface Collaborators {
  accounts: JsonMailAccountRepository;
  credentials: SecretMailCredentialRepository;
  providers: MailProviderProfileRegistry;
  imap: ImapMailGateway;
  smtp: SmtpMailGateway;
  legacy: LegacyMailConfigImporter;
  cache: MailListCache;
  preferences: JsonMailPreferencesRepository;
  journal: MailDeliveryJournal;
  /** For copies of sent mails that the servers do not have yet. */
  owedCopiesFolder: string;
  /** Tells the pages that a list of this account is worth reading again. */
  onSentCopy: (accountId: string) => void;
}

/** Without an account, the default one for receiving; without a mailbox, the account's default one. */
export type MailFolder = Partial<Omit<MailMessageKey, "uid">>;

/** The user waits for the question whether a mail may leave. */
const SENT_FOLDER_PATIENCE_MS = 5_000;

/** Exactly one account holds each. */
const DEFAULT_FLAGS = ["defaultForSend", "defaultForReceive"] as const;

/** The one way to the user's own mailboxes. Its failures are finished texts for the user. */
export class MailService {
  readonly #the: Collaborators;
  readonly #sentCopies: SentCopies;
  readonly #answered: AnsweredMails;
  /** By cache key: however many ask for a list, the server is asked once. */
  readonly #refreshingLists = new Map<string, Promise<MailMessageSummary[]>>();

  constructor(collaborators: Collaborators) {
    this.#the = collaborators;
    this.#answered = new AnsweredMails({
      imap: collaborators.imap,
      open: (folder) => this.#open(folder),
      onMarked: (accountId, mailbox) => this.#forgetLists(accountId, mailbox),
    });
    this.#sentCopies = new SentCopies({
      imap: collaborators.imap,
      folder: collaborators.owedCopiesFolder,
      findLogin: (accountId) => this.#resolveAccount(accountId, "defaultForSend"),
      onKept: (accountId, mailbox) => {
        this.#forgetLists(accountId, mailbox);
        collaborators.onSentCopy(accountId);
      },
    });
  }

  listProviders(): { id: string; domains: string[] }[] {
    return this.#the.providers.list();
  }

  listAccounts(): MailAccountView[] {
    return this.#the.accounts.list().map((account) => this.#view(account));
  }

  hasAccount(address: string): boolean {
    return this.#the.accounts.list().some(({ email }) => email === address);
  }

  getAccount(id: string): MailAccountView {
    return this.#view(this.#requireAccount(id));
  }

  saveAccount(input: Untrusted<MailAccountInput>): MailAccountView {
    const { accounts, credentials, providers, imap } = this.#the;
    const id = givenText(input.id) ?? this.#idOfNew(input);
    const account = providers.createAccount(input, id, accounts.get(id));
    const credential = givenText(input.credential);
    const refusal = credential ? undefined : credentials.refusal(account);
    if (refusal) throw refusal;
    if (!account.imap.rejectUnauthorized || !account.smtp.rejectUnauthorized) {
      account.status = "draft";
      Object.assign(account, statusOf([reportOf(new Failure("mail.certificateUnchecked"))]));
    }
    this.#normalizeDefaults(account);
    accounts.save(account);
    if (credential) credentials.save(account, credential);
    imap.disconnect(id);
    this.#forgetLists(id);
    return this.#view(account);
  }

  deleteAccount(id: string): void {
    const { accounts, credentials, imap } = this.#the;
    const account = this.#requireAccount(id);
    accounts.delete(id);
    credentials.delete(id);
    imap.disconnect(id);
    this.#forgetLists(id);
    for (const flag of DEFAULT_FLAGS) {
      const [heir] = accounts.list();
      if (heir && account[flag]) accounts.save({ ...heir, [flag]: true });
    }
  }

  /** Also for a disabled account. A failed test is an answer, and the account's status from then on. */
  async testAccount(id: string, protocol: MailProtocol = "both"): Promise<MailTestResult> {
    const { accounts } = this.#the;
    const login = this.#requireCredential(this.#requireAccount(id));
    const [imap, smtp] = await Promise.all([
      protocol === "smtp" ? undefined : outcomeOf("IMAP", this.#the.imap.verify(login)),
      protocol === "imap" ? undefined : outcomeOf("SMTP", explaining(this.#the.smtp.verify(login))),
    ]);
    const failures = [imap, smtp].flatMap((test) => (test && !test.ok ? test : []));
    const ok = failures.length === 0;
    // The user may have changed or deleted the account while the servers took their time.
    const account = accounts.get(id);
    if (account) {
      const now = Date.now();
      const status = ok ? "connected" : "error";
      accounts.save({ ...account, status, ...statusOf(failures), lastVerifiedAt: now, updatedAt: now });
    }
    return { ok, imap, smtp };
  }

  /** The last login, and that within so many milliseconds. */
  wasLoginRefused(accountId: string, within: number): boolean {
    const refused = this.#the.imap.refusedLogin(accountId);
    return refused !== undefined && Date.now() - refused.at < within;
  }

  async listMailboxes(accountId?: string): Promise<string[]> {
    return this.#the.imap.listMailboxes(this.#open({ accountId }).login);
  }

  async sentMailbox(accountId?: string): Promise<string | null> {
    return (await this.#the.imap.sentMailbox(this.#open({ accountId }).login)) ?? null;
  }

  /** Always asks the server. */
  async search(input: MailSearchInput): Promise<MailMessageSummary[]> {
    return this.#the.imap.search(this.#open(input).login, input);
  }

  /** All that fit, also those that a search leaves for its next pages. */
  async countMatches(input: MailSearchInput): Promise<number> {
    return this.#the.imap.countMatches(this.#open(input).login, input);
  }

  /** Those to whom no mail has left, neither from here nor by the servers' sent folders, as far as these answer in time. */
  async neverWritten(addresses: readonly string[]): Promise<string[]> {
    const written = new Set(this.#the.journal.recipients());
    const unknown = addresses.filter((one) => !written.has(one));
    if (unknown.length === 0) return [];
    const searches = this.#readAccounts().map(async ({ id }) => {
      const { login } = this.#open({ accountId: id });
      const folder = await this.#the.imap.sentMailbox(login);
      const found = folder && (await this.#the.imap.findRecipients(login, folder, unknown));
      for (const one of found || []) written.add(one);
    });
    await Promise.race([
      Promise.allSettled(searches),
      wait(SENT_FOLDER_PATIENCE_MS, undefined, { ref: false }),
    ]);
    return unknown.filter((one) => !written.has(one));
  }

  /** Waits for the server only when forced, or when the cache has nothing. */
  async searchCached(input: MailSearchInput, force = false): Promise<MailListResult> {
    const { login, mailbox } = this.#open(input);
    const key = cacheKey(login.account.id, mailbox, input);
    // A further page counts from the newest message: an old one would leave out what has moved down since.
    if (input.offset) return { items: await this.#the.imap.search(login, input), stale: false };
    const cached = force ? undefined : this.#the.cache.get(key);
    if (!cached) return { items: await this.#refreshList(key, login, input), stale: false };
    if (!cached.fresh) this.#refreshList(key, login, input).catch(() => {});
    return { items: cached.items, stale: !cached.fresh };
  }

  async getMessage(folder: MailFolder, uid: number): Promise<MailMessage> {
    const { login, ...numbered } = this.#open(folder);
    return this.#the.imap.get(login, numbered, uid);
  }

  mark(folder: MailFolder, uids: number[], read: boolean): Promise<void> {
    return this.#changeMessages(folder, uids, (login, numbered) =>
      this.#the.imap.mark(login, numbered, uids, read),
    );
  }

  moveMessages(folder: MailFolder, uids: number[], target: string): Promise<void> {
    return this.#changeMessages(folder, uids, async (login, numbered) => {
      await this.#the.imap.move(login, numbered, uids, target);
      this.#forgetLists(login.account.id, target);
    });
  }

  deleteMessages(folder: MailFolder, uids: number[]): Promise<void> {
    return this.#changeMessages(folder, uids, (login, numbered) =>
      this.#the.imap.delete(login, numbered, uids),
    );
  }

  async downloadAttachments(
    folder: MailFolder,
    uid: number,
    target: string,
    filename?: string,
  ): Promise<string[]> {
    const { login, ...numbered } = this.#open(folder);
    return this.#the.imap.downloadAttachments(login, numbered, uid, resolve(target), filename);
  }

  /** What a mail needs to leave from here; rejects when it lacks something. Its files must lie in one of the folders. */
  async prepare(mail: MailSendInput, allowedFolders: string[] = []) {
    const login = this.#resolveAccount(mail.accountId, "defaultForSend");
    const attachments = await this.#the.smtp.validateAttachments(mail.attachments ?? [], allowedFolders);
    const thread = mail.answers && (await this.#answered.threadOf(mail.answers));
    return { login, attachments, thread };
  }

  /** From the user's own mailbox. */
  async deliver(
    mail: MailSendInput,
    allowedFolders?: string[],
    signal?: AbortSignal,
    note?: NoteResult,
  ): Promise<MailSendResult> {
    const { smtp, journal } = this.#the;
    const { login, attachments, thread } = await this.prepare(mail, allowedFolders);
    const composed = await composeMail(login.account, {
      ...this.#withSignature({ ...mail, attachments }),
      thread,
    });
    const result = await explaining(smtp.send(login, composed, signal, note));
    journal.recordSmtp(mail, result);
    this.#forgetLists(login.account.id);
    const { accountId, messageId, unconfirmed } = result;
    if (!unconfirmed) void this.#sentCopies.keep(accountId, { ...composed, messageId });
    if (mail.answers) await this.#answered.mark(mail.answers);
    return result;
  }

  /** To be called once, when the program has started. */
  finishSentCopies(): void {
    void this.#sentCopies.keepOwed();
  }

  getPreferences(): MailPreferences {
    return this.#the.preferences.get();
  }

  savePreferences(input: Untrusted<MailPreferences>): MailPreferences {
    return this.#the.preferences.save(input);
  }

  findDeliveryHistory(recipient: string, limit?: number): MailDeliveryRecord[] {
    return this.#the.journal.findByRecipient(recipient, limit);
  }

  recordCloudDelivery(delivery: CloudDelivery): void {
    this.#the.journal.recordCloudQueued(delivery);
  }

  /** Without the credentials. */
  migrationStatus(): MailMigration {
    const found = this.#the.legacy.discover();
    return {
      migrated: this.#the.accounts.getMigrationVersion() >= 1,
      candidates: found.length,
      accounts: found.map(({ credential, ...account }) => ({
        ...account,
        hasCredential: Boolean(credential),
      })),
    };
  }

  /** An account with the same address is brought up to date. */
  importLegacyAccounts(): MailAccountView[] {
    const { accounts, legacy } = this.#the;
    const imported = legacy.discover().map((candidate) => {
      const known = accounts
        .list()
        .find(({ email }) => email.toLowerCase() === candidate.email.toLowerCase());
      return this.saveAccount({ ...candidate, id: known?.id });
    });
    if (imported.length > 0) accounts.setMigrationVersion(1);
    return imported;
  }

  close(): void {
    this.#sentCopies.close();
    this.#the.imap.close();
    this.#the.cache.flush();
    this.#the.journal.close();
  }

  /** Of two accounts for one mailbox each mail would stand there twice. One that never got its code is taken up again. */
  #idOfNew(input: Untrusted<MailAccountInput>): string {
    const { accounts, credentials, providers } = this.#the;
    const loginOf = ({ imap }: MailAccount) => `${imap.username}@${imap.host}`.toLowerCase();
    const login = loginOf(providers.createAccount(input, ""));
    const known = accounts.list().find((account) => loginOf(account) === login);
    if (known && credentials.has(known)) throw new Failure("mail.accountKnown", { name: known.name });
    return known?.id ?? randomUUID();
  }

  /** A password that has expired since the last test, or is for other servers, makes its result untrue. */
  #view(account: MailAccount): MailAccountView {
    const { credentials, imap } = this.#the;
    const failure = credentials.refusal(account) ?? imap.refusedLogin(account.id)?.failure;
    return {
      ...account,
      ...(failure && { status: "error", ...statusOf([reportOf(failure)]) }),
      hasCredential: credentials.has(account),
    };
  }

  #readAccounts(): MailAccount[] {
    const { accounts, credentials } = this.#the;
    return accounts
      .list()
      .filter((account) => account.enabled && account.imap.enabled && credentials.has(account));
  }

  #open({ accountId, mailbox, uidValidity }: MailFolder): { login: MailLogin } & NumberedFolder {
    const login = this.#resolveAccount(accountId, "defaultForReceive");
    return { login, mailbox: mailbox || login.account.imap.defaultMailbox, uidValidity };
  }

  #resolveAccount(id: string | undefined, flag: (typeof DEFAULT_FLAGS)[number]): MailLogin {
    // Models know an account by its address.
    const named = id && this.#the.accounts.list().find(({ email }) => email === id.toLowerCase());
    const account = named || (id ? this.#requireAccount(id) : this.#defaultAccount(flag));
    if (!account.enabled) throw new Failure("mail.accountOff", { name: account.name });
    return this.#requireCredential(account);
  }

  /** An account that never got its code holds up nobody who has another one. */
  #defaultAccount(flag: (typeof DEFAULT_FLAGS)[number]): MailAccount {
    const { accounts, credentials } = this.#the;
    const enabled = accounts.list().filter((account) => account.enabled);
    const usable = enabled.filter((candidate) => credentials.has(candidate));
    const account = usable.find((candidate) => candidate[flag]) ?? usable[0] ?? enabled[0];
    if (!account) throw new Failure("mail.noAccount");
    return account;
  }

  #requireAccount(id: string): MailAccount {
    const account = this.#the.accounts.get(id);
    if (!account) throw new Failure("mail.accountUnknown", { id });
    return account;
  }

  #requireCredential(account: MailAccount): MailLogin {
    const { credentials } = this.#the;
    const credential = credentials.get(account);
    if (credential) return { account, credential };
    throw credentials.refusal(account) ?? new Failure("mail.credentialMissing", { name: account.name });
  }

  /** A flag that the account takes leaves the others; one that nobody holds goes to another account. */
  #normalizeDefaults(account: MailAccount): void {
    const { accounts } = this.#the;
    for (const flag of DEFAULT_FLAGS) {
      const others = accounts.list().filter(({ id }) => id !== account.id);
      const holders = others.filter((other) => other[flag]);
      const heir = others.find(({ enabled }) => enabled) ?? others[0];
      if (!heir) account[flag] = true;
      else if (account[flag]) for (const holder of holders) accounts.save({ ...holder, [flag]: false });
      else if (holders.length === 0) accounts.save({ ...heir, [flag]: true });
    }
  }

  async #changeMessages(
    folder: MailFolder,
    uids: number[],
    change: (login: MailLogin, numbered: NumberedFolder) => Promise<void>,
  ): Promise<void> {
    if (uids.length === 0 || !uids.every(isUid)) throw new Error("必须提供有效的邮件 UID");
    const { login, ...numbered } = this.#open(folder);
    await change(login, numbered);
    this.#forgetLists(login.account.id, numbered.mailbox);
  }

  #refreshList(key: string, login: MailLogin, input: MailSearchInput): Promise<MailMessageSummary[]> {
    const underWay = this.#refreshingLists.get(key);
    if (underWay) return underWay;
    const isCurrent = () => this.#refreshingLists.get(key) === refresh;
    const refresh: Promise<MailMessageSummary[]> = this.#the.imap
      .search(login, input)
      .then((items) => {
        if (isCurrent()) this.#the.cache.set(key, items);
        return items;
      })
      .finally(() => isCurrent() && this.#refreshingLists.delete(key));
    this.#refreshingLists.set(key, refresh);
    return refresh;
  }

  /** Also those under way: they were asked for before the change, and would bring the old state back. */
  #forgetLists(accountId: string, mailbox?: string): void {
    this.#the.cache.invalidate(accountId, mailbox);
    const prefix = keyPrefix(accountId, mailbox);
    for (const key of this.#refreshingLists.keys())
      if (key.startsWith(prefix)) this.#refreshingLists.delete(key);
  }

  #withSignature(mail: MailSendInput): MailSendInput {
    const { signature, signatureHtml } = this.getPreferences();
    const { text, html } = mail;
    return {
      ...mail,
      text: text?.trim() ? appendTextSignature(text, signature) : text,
      html: html?.trim() ? appendHtmlSignature(html, signatureHtml) : html,
    };
  }
}

function cacheKey(accountId: string, mailbox: string, input: MailSearchInput): string {
  const { text, unseen, seen, limit, offset, from, to, subject, since, before } = input;
  const readState = [unseen && "unseen", seen && "seen"].filter(Boolean).join("+") || "all";
  const filters = [text, readState, limit, offset, from, to, subject, since, before];
  return keyPrefix(accountId, mailbox) + filters.map((filter) => filter || "").join(":");
}

function statusOf(problems: FailureReport[]): Pick<MailAccount, "statusMessage" | "problems"> {
  const message = problems.map(({ message }) => message).join("；");
  return {
    statusMessage: message || "连接正常",
    problems: problems.map(({ message, code, values }) => ({ message, code, values })),
  };
}

async function outcomeOf(protocol: string, check: Promise<unknown>): Promise<MailProtocolTest> {
  try {
    return { ok: true, message: `${protocol} 连接和认证成功`, ...Object(await check) };
  } catch (failure) {
    return { ok: false, ...reportOf(failure) };
  }
}
