import { isRecord } from "../../../shared/isRecord.ts";
import type { MailAccount } from "../../../shared/mail.ts";
import { keepDamagedFileSync, readTextSync } from "../../storage/jsonFiles.ts";
import { SynchronousAtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";

interface AccountFile {
  accounts: MailAccount[];
  migrationVersion?: number;
  isDamaged?: boolean;
}

/** The file with the mail accounts. It is small and read again for every call, so that no change can undo another. */
export class JsonMailAccountRepository {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  /** The accounts in the order in which they were first saved. */
  list(): MailAccount[] {
    return this.#read().accounts;
  }

  get(id: string): MailAccount | undefined {
    return this.list().find((account) => account.id === id);
  }

  save(account: MailAccount): void {
    const file = this.#read();
    const place = file.accounts.findIndex(({ id }) => id === account.id);
    const accounts = place === -1 ? [...file.accounts, account] : file.accounts.with(place, account);
    this.#write({ ...file, accounts });
  }

  delete(id: string): boolean {
    const file = this.#read();
    const accounts = file.accounts.filter((account) => account.id !== id);
    if (accounts.length === file.accounts.length) return false;
    this.#write({ ...file, accounts });
    return true;
  }

  getMigrationVersion(): number {
    return this.#read().migrationVersion ?? 0;
  }

  setMigrationVersion(migrationVersion: number): void {
    this.#write({ ...this.#read(), migrationVersion });
  }

  /** Throws if the file exists but cannot be read. If it counted as empty, the next change would overwrite it. */
  #read(): AccountFile {
    const text = readTextSync(this.#path);
    if (text === undefined) return { accounts: [] };
    try {
      const { accounts, migrationVersion } = JSON.parse(text);
      const sound = (accounts as unknown[]).filter(isAccount);
      return {
        accounts: sound,
        migrationVersion: Number(migrationVersion) || undefined,
        isDamaged: sound.length < accounts.length,
      };
    } catch {
      return { accounts: [], isDamaged: true };
    }
  }

  #write({ accounts, migrationVersion, isDamaged }: AccountFile): void {
    if (isDamaged) keepDamagedFileSync(this.#path);
    new SynchronousAtomicJsonFileWriter(this.#path).write({ version: 1, accounts, migrationVersion });
  }
}

function isAccount(value: unknown): value is MailAccount {
  return isRecord(value) && typeof value.email === "string" && isRecord(value.imap) && isRecord(value.smtp);
}
