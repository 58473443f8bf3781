import { join } from "node:path";
import type { JovSettings } from "../../../shared/api/jov.ts";
import { asText, givenText } from "../../../shared/looseValues.ts";
import { JsonDocumentStore } from "../../storage/JsonDocumentStore.ts";

/** Where answers to cloud mail go, unless a mail names another address. */
export class JovSettingsFile {
  readonly #documents = new JsonDocumentStore();
  readonly #path: string;

  constructor(homeStateDirectory: string) {
    this.#path = join(homeStateDirectory, "jov-settings.json");
  }

  async getJovSettings(): Promise<JovSettings> {
    const stored = await this.#documents.read<Partial<JovSettings>>(this.#path, {});
    return { default_reply_email: givenText(stored.default_reply_email) ?? null };
  }

  /** A blank one clears it. */
  async setJovDefaultReplyEmail(email: unknown): Promise<JovSettings> {
    const address = asText(email).trim();
    await this.#documents.write(this.#path, { default_reply_email: address });
    return { default_reply_email: address || null };
  }
}
