import { join } from "node:path";
import { numberIn } from "../../../shared/looseValues.ts";
import { PrivateJsonFile } from "../../storage/PrivateJsonFile.ts";

/** Whom the user has kept from a mail. Other chats, and the next turn of the same one, would write to him again. */
export class RefusedRecipients {
  readonly #file: PrivateJsonFile;

  constructor(dataDirectory: string) {
    this.#file = new PrivateJsonFile(join(dataDirectory, "refused-recipients.json"));
  }

  /** By address, and when it was, in milliseconds. */
  async read(): Promise<Record<string, number>> {
    const all = Object.entries(await this.#file.read());
    return Object.fromEntries(all.map(([address, at]) => [address, numberIn(at) ?? 0]));
  }

  add(addresses: readonly string[]): Promise<void> {
    const now = Date.now();
    return this.#file.change((all) => ({
      ...all,
      ...Object.fromEntries(addresses.map((one) => [one, now])),
    }));
  }

  remove(addresses: readonly string[]): Promise<void> {
    return this.#file.change((all) =>
      addresses.some((one) => one in all)
        ? Object.fromEntries(Object.entries(all).filter(([one]) => !addresses.includes(one)))
        : undefined,
    );
  }
}
