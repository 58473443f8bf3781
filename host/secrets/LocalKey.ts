import { randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { isMissing } from "../../runtime/files/atomicFile.ts";
import { SecretError } from "./SecretError.ts";

const KEY_BYTES = 32;
const OWNER_ONLY = 0o600;

/**
 * The key that encrypts secrets where the operating system keeps no keys for programs. It lies in a file that only the
 * user may open.
 */
export class LocalKey {
  readonly #path: string;
  #key: Buffer | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  /** Whether the key file has the wrong length. While such a file is there, no secret can be saved. */
  static isDamaged(path: string): boolean {
    return (statSync(path, { throwIfNoEntry: false })?.size ?? KEY_BYTES) !== KEY_BYTES;
  }

  get(createIfMissing: boolean): Buffer {
    this.#key ??= this.#read() ?? (createIfMissing ? this.#create() : undefined);
    if (!this.#key) throw new SecretError("BACKEND", "local secret key is unavailable");
    return this.#key;
  }

  #read(): Buffer | undefined {
    let key: Buffer;
    try {
      key = readFileSync(this.#path);
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw new SecretError("BACKEND", "local secret key is unavailable");
    }
    if (key.length !== KEY_BYTES) throw new SecretError("BACKEND", "invalid local secret key length");
    try {
      chmodSync(this.#path, OWNER_ONLY);
    } catch {
      // Some file systems know no permissions. The key can be used all the same.
    }
    return key;
  }

  #create(): Buffer {
    const key = randomBytes(KEY_BYTES);
    try {
      mkdirSync(dirname(this.#path), { recursive: true });
      // `flush`, because after a power cut the disk must not hold secrets without the key that encrypted them.
      writeFileSync(this.#path, key, { flag: "wx", mode: OWNER_ONLY, flush: true });
      return key;
    } catch (error) {
      // Another process may have made the key a moment before. Then both use that one.
      const existing = (error as NodeJS.ErrnoException).code === "EEXIST" && this.#read();
      if (existing) return existing;
      throw new SecretError("IO", "failed to create local secret key");
    }
  }
}
