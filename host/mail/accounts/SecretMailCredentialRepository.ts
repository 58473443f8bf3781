import { Failure } from "../../../shared/failures/Failure.ts";
import type { SecretStore } from "../../secrets/SecretStore.ts";

/** What opens each mailbox: an authorisation code, an app password or an access token. */
export class SecretMailCredentialRepository {
  readonly #secrets: SecretStore;

  constructor(secrets: SecretStore) {
    this.#secrets = secrets;
  }

  get(accountId: string): string | undefined {
    return this.#secrets.get(keyOf(accountId)) ?? undefined;
  }

  has(accountId: string): boolean {
    return this.#secrets.has(keyOf(accountId));
  }

  save(accountId: string, credential: string): void {
    const value = credential.trim();
    if (!value) throw new Failure("mail.credentialEmpty");
    this.#secrets.set(keyOf(accountId), value);
  }

  delete(accountId: string): void {
    this.#secrets.delete(keyOf(accountId));
  }
}

function keyOf(accountId: string): string {
  return `mail:account:${accountId}:credential`;
}
