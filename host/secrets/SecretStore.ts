import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { StringEncryption } from "../../desktop/system/StringEncryption.ts";
import { log } from "../log.ts";
import { withFileLock } from "../storage/withFileLock.ts";
import { decryptWithKey, encryptWithKey } from "./keyCipher.ts";
import { LocalKey } from "./LocalKey.ts";
import { legacyMachineKey } from "./legacyMachineKey.ts";
import { SecretError } from "./SecretError.ts";
import { LEGACY_VERSION, readSecretsFile, type SealedSecret, writeSecretsFile } from "./secretsFile.ts";

interface Secrets {
  readable: Map<string, string>;
  /** Secrets that can't be decrypted now. They are kept, since a keyring that is locked today may be open tomorrow. */
  unreadable: Map<string, SealedSecret>;
}

type Change = (secrets: Secrets) => void;

/**
 * The host's only place for secrets: texts by name, encrypted on disk and served from memory. Every change is
 * on disk when its call returns. What cannot be decrypted is kept in a file of its own and tried again at
 * each load.
 */
export class SecretStore {
  readonly #path: string;
  readonly #unreadablePath: string;
  readonly #localKey: LocalKey;
  #safeStorage: StringEncryption | undefined;
  #secrets: Secrets = { readable: new Map(), unreadable: new Map() };
  /** Changes that could not be written yet. The next write that succeeds saves them as well. */
  #unsaved: Change[] = [];

  private constructor(path: string, safeStorage: StringEncryption | undefined) {
    this.#path = path;
    this.#unreadablePath = join(dirname(path), "secrets.unreadable.json");
    this.#localKey = new LocalKey(join(dirname(path), "secrets.key"));
    this.#safeStorage = safeStorage;
  }

  /** `safeStorage` is the system's encryption. Without it, a key in a file beside the secrets encrypts them. */
  static load(path: string, safeStorage?: StringEncryption): SecretStore {
    const store = new SecretStore(path, safeStorage);
    store.reload();
    return store;
  }

  get(key: string): string | null {
    return this.#secrets.readable.get(key) ?? null;
  }

  has(key: string): boolean {
    return this.#secrets.readable.has(key);
  }

  list(): string[] {
    return [...this.#secrets.readable.keys()];
  }

  /** Names of the secrets that can't be decrypted at the moment. */
  failedKeys(): string[] {
    return [...this.#secrets.unreadable.keys()];
  }

  set(key: string, value: string): void {
    this.#change(({ readable, unreadable }) => {
      readable.set(key, value);
      unreadable.delete(key);
    });
  }

  delete(...keys: string[]): void {
    this.#change(({ readable, unreadable }) => {
      for (const key of keys) {
        readable.delete(key);
        unreadable.delete(key);
      }
    });
  }

  clearAll(): void {
    this.#change(({ readable, unreadable }) => {
      readable.clear();
      unreadable.clear();
    });
  }

  /** Call it when the system's keyring is opened only after the store was loaded. */
  adoptKeyring(safeStorage: StringEncryption): void {
    this.#safeStorage = safeStorage;
    this.reload();
  }

  reload(): void {
    const { secrets, version } = this.#read();
    for (const change of this.#unsaved) change(secrets);
    this.#secrets = secrets;
    const failed = this.failedKeys();
    if (failed.length > 0) {
      log("secrets", `${failed.length} entries failed to decrypt:`, failed.join(", "));
    } else if (version === LEGACY_VERSION) {
      try {
        this.#persist();
      } catch {
        // If the file can't be written now, the old one can still be read, and the next change writes it in the new
        // form.
      }
    }
  }

  #change(change: Change): void {
    change(this.#secrets);
    this.#unsaved.push(change);
    this.#persist();
  }

  /**
   * Saves the latest changes. Another process may have saved secrets since the file was last read, so it is read again,
   * and the changes are applied to that.
   */
  #persist(): void {
    withFileLock(`${this.#path}.lock`, () => {
      const { secrets, kept } = this.#read();
      // The main file only gets what can be decrypted. The rest goes into the second file first, beside all that is
      // there already, so that nothing is lost if the program ends in between.
      const atRisk = new Map([...kept, ...secrets.unreadable]);
      if (secrets.unreadable.size > 0) writeSecretsFile(this.#unreadablePath, atRisk);
      for (const change of this.#unsaved) change(secrets);
      const sealed = [...secrets.readable].map(([name, value]) => [name, this.#encrypt(value)] as const);
      writeSecretsFile(this.#path, new Map(sealed), this.#safeStorage ? "safe-storage" : "local-key");
      if (secrets.unreadable.size === 0) rmSync(this.#unreadablePath, { force: true });
      else if (secrets.unreadable.size < atRisk.size) {
        writeSecretsFile(this.#unreadablePath, secrets.unreadable);
      }
      this.#secrets = secrets;
      this.#unsaved = [];
    });
  }

  #read(): { secrets: Secrets; kept: Map<string, SealedSecret>; version: number | undefined } {
    const file = readSecretsFile(this.#path);
    const kept = readSecretsFile(this.#unreadablePath)?.secrets ?? new Map<string, SealedSecret>();
    const secrets: Secrets = { readable: new Map(), unreadable: new Map() };
    for (const [name, sealed] of [...(file?.secrets ?? []), ...kept]) {
      // A name can be in the main file and in the one for secrets that could not be decrypted. Then it was set again
      // after its old secret had become unreadable, and the main file has the newer one.
      if (secrets.readable.has(name) || secrets.unreadable.has(name)) continue;
      try {
        secrets.readable.set(name, this.#decrypt(sealed));
      } catch {
        secrets.unreadable.set(name, sealed);
      }
    }
    return { secrets, kept, version: file?.version };
  }

  #encrypt(value: string): SealedSecret {
    if (!this.#safeStorage) return encryptWithKey(value, this.#localKey.get(true));
    return { ciphertext: this.#safeStorage.encrypt(value).toString("base64") };
  }

  #decrypt({ ciphertext, iv }: SealedSecret): string {
    if (iv === undefined) {
      if (!this.#safeStorage) throw new SecretError("BACKEND", "safe storage is unavailable");
      return this.#safeStorage.decrypt(Buffer.from(ciphertext, "base64"));
    }
    try {
      return decryptWithKey({ ciphertext, iv }, this.#localKey.get(false));
    } catch {
      return decryptWithKey({ ciphertext, iv }, legacyMachineKey());
    }
  }
}
