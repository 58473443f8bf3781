/*
 * Stores one user name and password as a JSON record behind a `SecretGateway`. `save` writes the
 * record with a format version, and `load` gives it back only if it is complete and has that
 * version, so the sign-in form gets a usable pair or nothing.
 */
import { textOf } from "../../../shared/looseValues.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { accountSecrets, type SecretGateway } from "../accountSecrets.ts";

const PASSWORD_LOGIN_SECRET_KEY = "account:password-login";
/**
 * Changing this makes `load` treat records saved before as absent.
 */
const CREDENTIAL_VERSION = 1;

interface PasswordCredential {
  username: string;
  /** Exactly as typed: unlike the user name it isn't trimmed. */
  password: string;
}

/** The last sign-in with a password, which the login page offers again. */
export class PasswordLoginCredentialRepository {
  readonly #gateway: SecretGateway;
  readonly #key: string;

  constructor(gateway: SecretGateway, key = PASSWORD_LOGIN_SECRET_KEY) {
    this.#gateway = gateway;
    this.#key = key;
  }

  async load(): Promise<PasswordCredential | undefined> {
    // Stands outside the `try`: a gateway failure reaches the caller, while a damaged record
    // counts as nothing saved.
    const text = await this.#gateway.get(this.#key);
    try {
      const stored = JSON.parse(text ?? "{}");
      const credential = { username: textOf(stored.username).trim(), password: textOf(stored.password) };
      const isWhole = stored.version === CREDENTIAL_VERSION && credential.username && credential.password;
      return isWhole ? credential : undefined;
    } catch {
      return undefined;
    }
  }

  async save({ username, password }: PasswordCredential): Promise<void> {
    // Refuses what `load` would not give back, and does so before writing, so that an earlier
    // record stays.
    if (!username.trim() || !password) throw new Error(getTexts(authErrorTexts).credentialEmpty);
    const record = { version: CREDENTIAL_VERSION, username: username.trim(), password };
    await this.#gateway.set(this.#key, JSON.stringify(record));
  }

  clear(): Promise<void> {
    return this.#gateway.delete(this.#key);
  }
}

export const passwordLoginCredentialRepository = new PasswordLoginCredentialRepository(accountSecrets);
