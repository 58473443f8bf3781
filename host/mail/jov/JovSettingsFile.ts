import { join } from "node:path";
import type { JovSettings } from "../../../shared/api/jov.ts";
import { asText, givenText } from "../../../shared/looseValues.ts";
import { PrivateJsonFile } from "../../storage/PrivateJsonFile.ts";

/** Stores the address to which answers to cloud mails go, unless a mail names another one. */
export class JovSettingsFile {
  readonly #file: PrivateJsonFile;

  constructor(homeStateDirectory: string) {
    this.#file = new PrivateJsonFile(join(homeStateDirectory, "jov-settings.json"));
  }

  async getJovSettings(): Promise<JovSettings> {
    return { default_reply_email: givenText((await this.#file.read()).default_reply_email) ?? null };
  }

  /** A blank address removes the stored one. */
  async setJovDefaultReplyEmail(email: unknown): Promise<JovSettings> {
    const address = asText(email).trim();
    await this.#file.change(() => ({ default_reply_email: address }));
    return { default_reply_email: address || null };
  }
}
