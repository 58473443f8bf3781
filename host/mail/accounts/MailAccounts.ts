import { randomUUID } from "node:crypto";
import type { MailMigration } from "../../../shared/api/mail.ts";
import { Failure, type FailureReport, reportOf } from "../../../shared/failures/Failure.ts";
import { givenText } from "../../../shared/looseValues.ts";
import type {
  MailAccount,
  MailAccountInput,
  MailAccountView,
  MailMessageKey,
  MailProtocol,
  MailProtocolTest,
  MailTestResult,
} from "../../../shared/mail.ts";
import type { Untrusted } from "../../api/handle.ts";
import { explaining } from "../explaining.ts";
import type { ImapMailGateway, NumberedFolder } from "../imap/ImapMailGateway.ts";
import type { MailLists } from "../MailLists.ts";
import type { SmtpMailGateway } from "../smtp/SmtpMailGateway.ts";
import type { JsonMailAccountRepository } from "./JsonMailAccountRepository.ts";
import type { LegacyMailConfigImporter } from "./LegacyMailConfigImporter.ts";
import type { MailLogin } from "./MailLogin.ts";
import type { MailProviderProfileRegistry } from "./MailProviderProfileRegistry.ts";
import type { SecretMailCredentialRepository } from "./SecretMailCredentialRepository.ts";

interface Collaborators {
  repository: JsonMailAccountRepository;
  credentials: SecretMailCredentialRepository;
  providers: MailProviderProfileRegistry;
  legacy: LegacyMailConfigImporter;
  imap: ImapMailGateway;
  smtp: SmtpMailGateway;
  lists: MailLists;
}

/** Without an account, the default one for receiving; without a mailbox, the account's default one. */
export type MailFolder = Partial<Omit<MailMessageKey, "uid">>;

/** Exactly one account holds each. */
const DEFAULT_FLAGS = ["defaultForSend", "defaultForReceive"] as const;
type DefaultFlag = (typeof DEFAULT_FLAGS)[number];

/** The user's mailboxes: their settings, which of them serves a request, and what opens it. */
export class MailAccounts {
  readonly #the: Collaborators;

  constructor(collaborators: Collaborators) {
    this.#the = collaborators;
  }

  listProviders(): { id: string; domains: string[] }[] {
    return this.#the.providers.list();
  }

  listAccounts(): MailAccountView[] {
    return this.#the.repository.list().map((account) => this.#view(account));
  }

  getAccount(id: string): MailAccountView {
    return this.#view(this.#requireAccount(id));
  }

  saveAccount(input: Untrusted<MailAccountInput>): MailAccountView {
    const { repository, credentials, providers } = this.#the;
    const id = givenText(input.id) ?? this.#idOfNew(input);
    const account = providers.createAccount(input, id, repository.get(id));
    const credential = givenText(input.credential);
    const refusal = credential ? undefined : credentials.refusal(account);
    if (refusal) throw refusal;
    if (!account.imap.rejectUnauthorized || !account.smtp.rejectUnauthorized) {
      account.status = "draft";
      Object.assign(account, statusOf([reportOf(new Failure("mail.certificateUnchecked"))]));
    }
    this.#normalizeDefaults(account);
    repository.save(account);
    if (credential) credentials.save(account, credential);
    this.#forgetServers(id);
    return this.#view(account);
  }

  deleteAccount(id: string): void {
    const { repository, credentials } = this.#the;
    const account = this.#requireAccount(id);
    repository.delete(id);
    credentials.delete(id);
    this.#forgetServers(id);
    for (const flag of DEFAULT_FLAGS) {
      const [heir] = repository.list();
      if (heir && account[flag]) repository.save({ ...heir, [flag]: true });
    }
  }

  /** Also for a disabled account. A failed test is an answer, and the account's status from then on. */
  async testAccount(id: string, protocol: MailProtocol = "both"): Promise<MailTestResult> {
    const { repository } = this.#the;
    const login = this.#requireCredential(this.#requireAccount(id));
    const [imap, smtp] = await Promise.all([
      protocol === "smtp" ? undefined : outcomeOf("IMAP", this.#the.imap.verify(login)),
      protocol === "imap" ? undefined : outcomeOf("SMTP", explaining(this.#the.smtp.verify(login))),
    ]);
    const failures = [imap, smtp].flatMap((test) => (test && !test.ok ? test : []));
    const ok = failures.length === 0;
    // The user may have changed or deleted the account while the servers took their time.
    const account = repository.get(id);
    if (account) {
      const now = Date.now();
      const status = ok ? "connected" : "error";
      repository.save({ ...account, status, ...statusOf(failures), lastVerifiedAt: now, updatedAt: now });
    }
    return { ok, imap, smtp };
  }

  /** Whether the last login was refused, and that within so many milliseconds. */
  wasLoginRefused(accountId: string, within: number): boolean {
    const refused = this.#the.imap.refusedLogin(accountId);
    return refused !== undefined && Date.now() - refused.at < within;
  }

  /** The default account where none is named. */
  loginFor(id: string | undefined, flag: DefaultFlag): MailLogin {
    const account = id ? this.#requireAccount(id) : this.#defaultAccount(flag);
    if (!account.enabled) throw new Failure("mail.accountOff", { name: account.name });
    return this.#requireCredential(account);
  }

  openFolder({ accountId, mailbox, uidValidity }: MailFolder): { login: MailLogin } & NumberedFolder {
    const login = this.loginFor(accountId, "defaultForReceive");
    return { login, mailbox: mailbox || login.account.imap.defaultMailbox, uidValidity };
  }

  /** What accounts of older mail skills there are, without their credentials. */
  migrationStatus(): MailMigration {
    const found = this.#the.legacy.discover();
    return {
      migrated: this.#the.repository.getMigrationVersion() >= 1,
      candidates: found.length,
      accounts: found.map(({ credential, ...account }) => ({
        ...account,
        hasCredential: Boolean(credential),
      })),
    };
  }

  /** An account with the same address is brought up to date. */
  importLegacyAccounts(): MailAccountView[] {
    const { repository, legacy } = this.#the;
    const imported = legacy.discover().map((candidate) => {
      const known = repository
        .list()
        .find(({ email }) => email.toLowerCase() === candidate.email.toLowerCase());
      return this.saveAccount({ ...candidate, id: known?.id });
    });
    if (imported.length > 0) repository.setMigrationVersion(1);
    return imported;
  }

  /** The open connection and the known lists belong to the old settings. */
  #forgetServers(id: string): void {
    this.#the.imap.disconnect(id);
    this.#the.lists.forget(id);
  }

  /** Of two accounts for one mailbox each mail would stand there twice. One that never got its code is taken up again. */
  #idOfNew(input: Untrusted<MailAccountInput>): string {
    const { repository, credentials, providers } = this.#the;
    const loginOf = ({ imap }: MailAccount) => `${imap.username}@${imap.host}`.toLowerCase();
    const login = loginOf(providers.createAccount(input, ""));
    const known = repository.list().find((account) => loginOf(account) === login);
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

  /** An account that never got its code holds up nobody who has another one. */
  #defaultAccount(flag: DefaultFlag): MailAccount {
    const { repository, credentials } = this.#the;
    const enabled = repository.list().filter((account) => account.enabled);
    const usable = enabled.filter((candidate) => credentials.has(candidate));
    const account = usable.find((candidate) => candidate[flag]) ?? usable[0] ?? enabled[0];
    if (!account) throw new Failure("mail.noAccount");
    return account;
  }

  #requireAccount(id: string): MailAccount {
    const account = this.#the.repository.get(id);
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
    const { repository } = this.#the;
    for (const flag of DEFAULT_FLAGS) {
      const others = repository.list().filter(({ id }) => id !== account.id);
      const holders = others.filter((other) => other[flag]);
      const heir = others.find(({ enabled }) => enabled) ?? others[0];
      if (!heir) account[flag] = true;
      else if (account[flag]) for (const holder of holders) repository.save({ ...holder, [flag]: false });
      else if (holders.length === 0) repository.save({ ...heir, [flag]: true });
    }
  }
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
