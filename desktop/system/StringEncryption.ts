import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { dataProtectionKey } from "./dataProtectionKey.ts";
import { secretServiceKey } from "./secretServiceKey.ts";

/**
 * Encrypts short texts with a key that the operating system keeps for this user. Synchronous: the key is
 * fetched once, before the object exists.
 */
export interface StringEncryption {
  encrypt(text: string): Buffer;
  /** Fails for bytes of another key. */
  decrypt(bytes: Buffer): string;
}

/**
 * The encryption whose key this system keeps for `application`, the same at every start. Nothing where no
 * keyring answers, or the user keeps it locked.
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

/** AES-256-GCM: the initialisation vector, the tag, then the text's bytes. */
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
