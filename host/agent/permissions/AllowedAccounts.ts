import { join } from "node:path";
import { PrivateJsonFile } from "../../storage/PrivateJsonFile.ts";

/** Bank accounts that the user has let others know: mostly his own, which goes out with every invoice. */
export class AllowedAccounts {
  readonly #file: PrivateJsonFile;

  constructor(dataDirectory: string) {
    this.#file = new PrivateJsonFile(join(dataDirectory, "allowed-accounts.json"));
  }

  async read(): Promise<string[]> {
    return accountsOf(await this.#file.read());
  }

  async add(accounts: string[]): Promise<void> {
    if (accounts.length === 0) return;
    await this.#file.change((content) => ({ accounts: [...accountsOf(content), ...accounts] }));
  }
}

const accountsOf = ({ accounts }: Record<string, unknown>): string[] =>
  Array.isArray(accounts) ? accounts.filter((one) => typeof one === "string") : [];
