import { Failure } from "../../../shared/failures/Failure.ts";
import type { MailAccount } from "../../../shared/mail.ts";
import type { SecretStore } from "../../secrets/SecretStore.ts";

const UNCHECKED = " unchecked";

type Account = Pick<MailAccount, "id" | "name" | "imap" | "smtp">;

/**
 * The credential of each mail account: an authorisation code, an app password or an access token. It is sent only to
 * the servers for which it was entered. Otherwise somebody who can change the accounts file could have it sent to his
 * own server.
 */
export class SecretMailCredentialRepository {
  readonly #secrets: SecretStore;

  constructor(secrets: SecretStore) {
    this.#secrets = secrets;
  }

  get(account: Account): string | undefined {
    return this.refusal(account) ? undefined : (this.#secrets.get(keyOf(account.id)) ?? undefined);
  }

  has(account: Account): boolean {
    return this.get(account) !== undefined;
  }

  /** Why a credential that the user has entered is not used, or undefined if it can be. */
  refusal(account: Account): Failure | undefined {
    if (this.#secrets.failedKeys().includes(keyOf(account.id))) {
      return new Failure("mail.credentialUnreadable", { name: account.name });
    }
    if (!this.#secrets.has(keyOf(account.id))) return undefined;
    const servers = serversOf(account);
    const known = this.#secrets.get(serversKeyOf(account.id))?.split("\n");
    // Earlier versions did not store the servers of a credential, so the present ones are taken to be right.
    if (!known) this.#secrets.set(serversKeyOf(account.id), servers.join("\n"));
    const unknown = servers.filter((server) => known && !known.includes(server));
    if (unknown.length === 0) return undefined;
    const names = new Set(unknown.map((server) => server.replace(UNCHECKED, "")));
    return new Failure("mail.credentialMoved", { name: account.name, servers: [...names].join(", ") });
  }

  save(account: Account, credential: string): void {
    const value = credential.trim();
    if (!value) throw new Failure("mail.credentialEmpty");
    this.#secrets.set(keyOf(account.id), value);
    this.#secrets.set(serversKeyOf(account.id), serversOf(account).join("\n"));
  }

  delete(accountId: string): void {
    this.#secrets.delete(keyOf(accountId), serversKeyOf(accountId));
  }
}

function serversKeyOf(accountId: string): string {
  return `mail:account:${accountId}:servers`;
}

/**
 * The servers to which the account's credential may be sent. One whose certificate is not checked has a second entry.
 * So if somebody only switches that check off, the credential is not sent either.
 */
function serversOf({ imap, smtp }: Account): string[] {
  return [imap, smtp].flatMap(({ host, port, rejectUnauthorized }) => {
    const server = `${host}:${port}`.toLowerCase();
    return rejectUnauthorized ? [server] : [server, server + UNCHECKED];
  });
}

function keyOf(accountId: string): string {
  return `mail:account:${accountId}:credential`;
}
