import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { dataProtectionKey } from "./dataProtectionKey.ts";
import { secretServiceKey } from "./secretServiceKey.ts";

/**
 * Encrypts short texts with a key that the operating system keeps for this user. The key is fetched before the object
 * is created, so both methods are synchronous.
 */
export interface StringEncryption {
  encrypt(text: string): Buffer;
  /** Fails if the bytes were encrypted with another key. */
  decrypt(bytes: Buffer): string;
}

/**
 * Creates the encryption with the key that the system stores for `application`; it is the same at every start. Resolves
 * with undefined on macOS, and if there is no keyring or the user doesn't unlock it.
 */
export async function openStringEncryption(application: string): Promise<StringEncryption | undefined> {
  let key: Buffer | undefined;
  try {
    if (process.platform === "win32") key = await dataProtectionKey(application);
    else if (process.platform === "linux") key = await secretServiceKey(application);
  } catch (error) {
    process.stderr.write(`[keyring] The system's keyring is not available: ${(error as Error).message}\n`);
  }
  return key?.length === KEY_BYTES ? new KeyEncryption(key) : undefined;
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** AES-256-GCM. The result consists of the initialisation vector, the authentication tag and the encrypted text. */
class KeyEncryption implements StringEncryption {
  readonly #key: Buffer;

  constructor(key: Buffer) {
    this.#key = key;
  }

  encrypt(text: string): Buffer {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv("aes-256-gcm", this.#key, iv);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), body]);
  }

  decrypt(bytes: Buffer): string {
    const iv = bytes.subarray(0, IV_BYTES);
    const decipher = createDecipheriv("aes-256-gcm", this.#key, iv, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    const body = bytes.subarray(IV_BYTES + TAG_BYTES);
    return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
  }
}
