import { join } from "node:path";
import { PrivateJsonFile } from "../../storage/PrivateJsonFile.ts";

export interface AnsweredAccounts {
  /** Mostly the user's own, which goes out with every invoice. */
  allowed: string[];
  /** They stay so until he allows them, whatever he writes about them. */
  refused: string[];
}

/** Bank accounts that the user has let others know, or not. */
export class AllowedAccounts {
  readonly #file: PrivateJsonFile;

  constructor(dataDirectory: string) {
    this.#file = new PrivateJsonFile(join(dataDirectory, "allowed-accounts.json"));
  }

  async read(): Promise<AnsweredAccounts> {
    const { accounts, refused } = await this.#file.read();
    return { allowed: textsOf(accounts), refused: textsOf(refused) };
  }

  allow(accounts: string[]): Promise<void> {
    return this.#add("accounts", accounts);
  }

  refuse(accounts: string[]): Promise<void> {
    return this.#add("refused", accounts);
  }

  async #add(list: "accounts" | "refused", accounts: string[]): Promise<void> {
    if (accounts.length === 0) return;
    await this.#file.change((content) => ({
      ...content,
      [list]: [...new Set([...textsOf(content[list]), ...accounts])],
    }));
  }
}

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((one) => typeof one === "string") : [];
